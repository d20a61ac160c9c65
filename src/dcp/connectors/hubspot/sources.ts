/** HubSpot's sources. The key of a CRM source is its object type. */
import type { DcpSourceDocumentation } from "../../contract/source-definition.ts";
import type { Column } from "../frame/columns.ts";
import { count, documentation, formula, join, sum } from "../frame/documentation.ts";
import type { SourceTexts } from "../frame/source-definitions.ts";
import {
  companyColumns,
  contactColumns,
  dealColumns,
  noteColumns,
  ownerColumns,
  pipelineColumns,
  stageColumns,
  ticketColumns,
} from "./columns.ts";

export type HubSpotSourceProfile = SourceTexts & {
  readonly columns: readonly Column[];
  readonly documentation: DcpSourceDocumentation;
} & (
    | { readonly kind: "crm"; readonly associations: readonly string[] }
    | { readonly kind: "owners" | "pipelines" | "pipeline_stages" }
  );

const revision = "2026-08-09.1";
const DOCS = "https://developers.hubspot.com/docs/api/crm";
const ownerJoin = (record: string) =>
  join("owner_id", "owners", "id", `Links each ${record} to its HubSpot owner.`);

export const hubspotSources: Readonly<Record<string, HubSpotSourceProfile>> = {
  contacts: {
    kind: "crm",
    label: "Contacts",
    description: "HubSpot contacts with lifecycle, owner, and association data.",
    notes: "One row per active HubSpot contact with common CRM properties.",
    associations: ["companies", "deals"],
    columns: contactColumns,
    documentation: documentation({
      revision,
      dataset:
        "One row per active HubSpot contact with identity, lifecycle, ownership, and associated company and deal identifiers.",
      reference: ["HubSpot Contacts API", `${DOCS}/contacts`],
      measures: [count("contact_count", "Number of contacts.")],
      joins: [ownerJoin("contact")],
    }),
  },
  companies: {
    kind: "crm",
    label: "Companies",
    description: "HubSpot companies with firmographic and lifecycle data.",
    notes: "One row per active HubSpot company with common firmographic properties.",
    associations: ["contacts", "deals"],
    columns: companyColumns,
    documentation: documentation({
      revision,
      dataset:
        "One row per active HubSpot company with firmographic, lifecycle, ownership, and associated contact and deal identifiers.",
      reference: ["HubSpot Companies API", `${DOCS}/companies`],
      measures: [
        count("company_count", "Number of companies."),
        sum(
          "annual_revenue",
          "annual_revenue",
          "Sum of company annual revenue in the portal currency.",
        ),
      ],
      joins: [ownerJoin("company")],
    }),
  },
  deals: {
    kind: "crm",
    label: "Deals",
    description: "HubSpot deals with amount, stage, pipeline, owner, and close data.",
    notes: "One row per active HubSpot deal. Monetary amounts use the portal currency.",
    associations: ["contacts", "companies"],
    columns: dealColumns,
    documentation: documentation({
      revision,
      dataset:
        "One row per active HubSpot deal with amount, stage, pipeline, close state, owner, and associated contacts and companies.",
      reference: ["HubSpot Deals API", `${DOCS}/deals`],
      measures: [
        count("deal_count", "Number of deals."),
        sum("deal_amount", "amount", "Sum of deal amounts in the portal currency."),
        formula(
          "won_deal_count",
          "SUM(CASE WHEN is_closed_won THEN 1 ELSE 0 END)",
          "Number of closed-won deals.",
        ),
      ],
      joins: [
        ownerJoin("deal"),
        join("pipeline_id", "deal_pipelines", "id", "Links each deal to its deal pipeline."),
        join("stage_id", "deal_pipeline_stages", "id", "Links each deal to its pipeline stage."),
      ],
    }),
  },
  tickets: {
    kind: "crm",
    label: "Tickets",
    description: "HubSpot support tickets with status, priority, owner, and associations.",
    notes: "One row per active HubSpot ticket.",
    associations: ["contacts", "companies", "deals"],
    columns: ticketColumns,
    documentation: documentation({
      revision,
      dataset:
        "One row per active HubSpot support ticket with subject, content, pipeline stage, priority, category, source, owner, and CRM associations.",
      reference: ["HubSpot Tickets API", `${DOCS}/tickets`],
      measures: [count("ticket_count", "Number of tickets.")],
      joins: [ownerJoin("ticket")],
    }),
  },
  notes: {
    kind: "crm",
    label: "Notes",
    description:
      "HubSpot timeline notes with content, ownership, attachments, and CRM associations.",
    notes:
      "One row per active HubSpot note. Associations remain nested to preserve note-level grain.",
    associations: ["contacts", "companies", "deals", "tickets"],
    columns: noteColumns,
    documentation: documentation({
      revision: "2026-09-12.1",
      dataset:
        "One row per active HubSpot timeline note. Preserves original content including HTML, activity time, owner, attachment IDs, and nested CRM associations. Attachments are not downloaded. Archived notes are excluded. Refreshes are capped by maxRows; nested associations are those returned by the object list API and are not separately paginated.",
      reference: ["HubSpot Notes API", `${DOCS}/notes`],
      measures: [count("note_count", "Number of notes at one row per note ID.")],
      joins: [ownerJoin("note")],
    }),
  },
  owners: {
    kind: "owners",
    label: "Owners",
    description: "Active HubSpot owners and their team memberships.",
    notes: "Owner dimension for contacts, companies, deals, and tickets.",
    columns: ownerColumns,
    documentation: documentation({
      revision,
      dataset:
        "One row per active HubSpot owner, including identity, user mapping, owner type, and team memberships.",
      reference: ["HubSpot Owners API", `${DOCS}/owners`],
      measures: [count("owner_count", "Number of owners.")],
    }),
  },
  deal_pipelines: {
    kind: "pipelines",
    label: "Deal pipelines",
    description: "HubSpot deal pipeline definitions.",
    notes: "One row per deal pipeline, including its ordered stages as JSON.",
    columns: pipelineColumns,
    documentation: documentation({
      revision,
      dataset:
        "One row per HubSpot deal pipeline with its label, display order, lifecycle timestamps, archive state, and ordered stage definitions.",
      reference: ["HubSpot Pipelines API", `${DOCS}/pipelines`],
      measures: [count("pipeline_count", "Number of deal pipelines.")],
    }),
  },
  deal_pipeline_stages: {
    kind: "pipeline_stages",
    label: "Deal pipeline stages",
    description: "HubSpot deal stages flattened from every deal pipeline.",
    notes: "One row per deal stage with probability metadata and its parent pipeline.",
    columns: stageColumns,
    documentation: documentation({
      revision,
      dataset:
        "One row per stage in a HubSpot deal pipeline, including display order, close probability, metadata, permissions, and archive state.",
      reference: ["HubSpot Pipeline stages API", `${DOCS}/pipelines`],
      measures: [count("stage_count", "Number of deal pipeline stages.")],
      joins: [
        join(
          "pipeline_id",
          "deal_pipelines",
          "id",
          "Links each stage to its parent deal pipeline.",
        ),
      ],
    }),
  },
};
