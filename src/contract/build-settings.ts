/**
 * The values that are set when the application is bundled, such as where the product lives. Plain data that
 * every process and the window's bridge script read. Tests bundle with their own.
 */
export interface BuildSettings {
  readonly version: string;
  /** False for what developers run from their checkout. */
  readonly isPackaged: boolean;
  /** The maker's first web domain; its `auth`, `clerk` and `docs` sub-domains are special. */
  readonly makerDomain: string;
  /** The maker's second web domain, without special sub-domains but `www`. */
  readonly makerSecondDomain: string;
  /** The product's web domain; its `auth`, `clerk` and `docs` sub-domains are special. */
  readonly productDomain: string;
  /** The port on localhost where developers serve the page that the application opens first. */
  readonly devEntryPort: number;
  readonly identityProvider: {
    /** Development instances live on its sub-domains. */
    readonly instanceDomain: string;
    readonly scriptHost: string;
    readonly telemetryHost: string;
  };
  /** Other hosts that the product's pages may use. */
  readonly pageHosts: {
    readonly botChallenge: string;
    /** Its sub-domains hold uploads. */
    readonly objectStoreDomain: string;
    /** Holds uploads, as do its sub-domains. */
    readonly storage: string;
    readonly uiInspection: string;
    /** The last three in development builds only. */
    readonly scriptCdn: string;
    readonly analyticsIntake: string;
    readonly analyticsAssets: string;
  };
  /** Where crash reports go (a DSN); empty for none. */
  readonly crashReportDsn: string;
  /** Where the product's analytics take events, and the key that admits them; empty for none. */
  readonly analyticsCaptureUrl: string;
  readonly analyticsWriteKey: string;
  /** Absent for builds that do not update themselves. */
  readonly updateFeed?: {
    /** Where the newest version is named: https only. */
    readonly url: string;
    /** The Ed25519 key of whoever releases: SPKI in base64. `dev/release/sign-update.ts` prints it. */
    readonly publicKey: string;
  };
}

/** Put in place by the bundler; absent when the sources run as they are. */
declare const KELTO_BUILD_SETTINGS: Partial<BuildSettings> | undefined;

export const buildSettings: BuildSettings = {
  version: "0.0.0",
  isPackaged: false,
  makerDomain: "halvex.example",
  makerSecondDomain: "halvex-labs.example",
  productDomain: "kelto.example",
  devEntryPort: 4321,
  identityProvider: {
    instanceDomain: "identity-dev.example",
    scriptHost: "scripts.identity.example",
    telemetryHost: "telemetry.identity.example",
  },
  pageHosts: {
    botChallenge: "challenge.example",
    objectStoreDomain: "objects.example",
    storage: "storage.example",
    uiInspection: "inspection.example",
    scriptCdn: "cdn.example",
    analyticsIntake: "intake.analytics.example",
    analyticsAssets: "assets.analytics.example",
  },
  crashReportDsn: "",
  analyticsCaptureUrl: "",
  analyticsWriteKey: "",
  ...(typeof KELTO_BUILD_SETTINGS === "undefined" ? {} : KELTO_BUILD_SETTINGS),
};
