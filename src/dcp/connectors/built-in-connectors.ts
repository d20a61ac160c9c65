/** The registry of first-party connectors, for other hosts. This application runs none of them. */
import { Context, Effect, Layer } from "effect";
import { Amplitude } from "./amplitude/connector.ts";
import { Confluence } from "./confluence/connector.ts";
import { Fireflies } from "./fireflies/connector.ts";
import type { FirstPartyConnector } from "./frame/connector.ts";
import { GoogleAnalytics } from "./google-analytics/connector.ts";
import { GoogleSheets } from "./google-sheets/connector.ts";
import { Granola } from "./granola/connector.ts";
import { HubSpot } from "./hubspot/connector.ts";
import { Kalshi } from "./kalshi/connector.ts";
import { Notion } from "./notion/connector.ts";
import { Sentry } from "./sentry/connector.ts";
import { Stripe } from "./stripe/connector.ts";
import { ZohoDesk } from "./zoho-desk/connector.ts";

/**
 * Combines the connector services into a single service that offers the same connectors as a list,
 * a map and a plain record. `Effect.all` yields the tags of this tuple in order, so the list
 * follows the order here. A connector has to be named both here and in the provided layers below:
 * a tag without its layer would stay behind as an unmet requirement in the type of `layer`.
 */
const SERVICES = [
  Amplitude,
  Confluence,
  Fireflies,
  GoogleAnalytics,
  GoogleSheets,
  Granola,
  HubSpot,
  Kalshi,
  Notion,
  Sentry,
  Stripe,
  ZohoDesk,
] as const;

export class DcpBuiltInConnectors extends Context.Tag("dcp/DcpBuiltInConnectors")<
  DcpBuiltInConnectors,
  {
    readonly all: readonly FirstPartyConnector[];
    readonly byId: ReadonlyMap<string, FirstPartyConnector>;
    readonly table: Readonly<Record<string, FirstPartyConnector>>;
  }
>() {
  static readonly layer = Layer.effect(
    this,
    Effect.map(Effect.all(SERVICES), (all) => {
      // A repeated connectorId would not fail: the later connector replaces the earlier one in
      // `byId` and `table`, while `all` still holds both.
      const byId = new Map(all.map((connector) => [connector.manifest.connectorId, connector]));
      return { all, byId, table: Object.fromEntries(byId) };
    }),
  ).pipe(
    Layer.provide([
      Amplitude.layer,
      Confluence.layer,
      Fireflies.layer,
      GoogleAnalytics.layer,
      GoogleSheets.layer,
      Granola.layer,
      HubSpot.layer,
      Kalshi.layer,
      Notion.layer,
      Sentry.layer,
      Stripe.layer,
      ZohoDesk.layer,
    ]),
  );
}
