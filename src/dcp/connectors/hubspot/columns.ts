/** The columns of HubSpot's sources. Every CRM property arrives as a text. */
import { stringOrNull } from "../../../base/untyped-values.ts";
import {
  type CellType,
  described,
  flag,
  integerOrNull,
  json,
  numberOrNull,
  text,
} from "../frame/columns.ts";
import { isoTimestamp } from "../frame/time.ts";

/** Matches hexadecimal, octal and binary numbers, which would otherwise be converted too. */
const NOT_DECIMAL = /^\s*0[xob]/i;

/**
 * "0x10" gives null instead of 16. Other texts go on to `numberOrNull`, so " 1e3 " gives 1000 and
 * a blank text gives null.
 */
const decimalOrNull = (value: unknown) =>
  typeof value === "string" && NOT_DECIMAL.test(value) ? null : numberOrNull(value);
const decimal: CellType = { type: "number", read: decimalOrNull };
/**
 * Goes through `decimalOrNull` first, so the prefixed notations are refused here too. "12" gives
 * 12, while "12.5" gives null and is not rounded.
 */
const integer: CellType = { type: "integer", read: (value) => integerOrNull(decimalOrNull(value)) };
const boolean: CellType = {
  type: "boolean",
  // Only the exact lower-case texts are converted here, so "TRUE" ends up as null. Everything else
  // is left to `flag`, since the cell also reads members outside the CRM properties, such as
  // `archived`.
  read: (value) => (value === "true" || value === "false" ? value === "true" : flag.read(value)),
};
const timestamp: CellType = {
  type: "timestamp",
  // A text of digits alone is taken as milliseconds since 1970: "86400000" is the start of 2
  // January 1970. Other texts are parsed as dates. An empty text or a number beyond the range of
  // dates gives null, as does a value that is not a text.
  read: (value) =>
    typeof value === "string"
      ? isoTimestamp(/^\d+$/.test(value) ? Number(value) : Date.parse(value))
      : null,
};
/**
 * Splits a list separated by semicolons and drops blank parts, so "1; 2;;" gives ["1", "2"]. A
 * missing property gives an empty list, not null.
 */
const idList: CellType = {
  type: "json",
  read: (value) =>
    (stringOrNull(value) ?? "")
      .split(";")
      .map((id) => id.trim())
      .filter(Boolean),
};

/**
 * Defines a column read from the record's `properties`. The path matters beyond reading:
 * `fetchHubSpotCrmRows` derives the names of the properties to request from it, so a column added
 * with this helper is also requested. `from` is needed only where HubSpot's name differs from the
 * column's name.
 */
const property = (name: string, cell: CellType, description: string, from = name) =>
  described(name, cell, description, `properties.${from}`);

const id = described("id", text, "HubSpot record identifier.");
/**
 * These members sit beside `properties` in a record, not inside it, hence `described` instead of
 * `property`. They are shared by the CRM objects, owners, pipelines and stages.
 */
const lifecycle = [
  described("created_at", timestamp, "When the record was created.", "createdAt"),
  described("updated_at", timestamp, "When the record was last updated.", "updatedAt"),
  described("archived", boolean, "Whether the record is archived."),
];
/**
 * Kept apart from `lifecycle` because the owner columns do not include it.
 */
const archivedAt = described(
  "archived_at",
  timestamp,
  "When the record was archived.",
  "archivedAt",
);
/**
 * Leading columns of the CRM objects. The `properties` column holds the whole object, and its path
 * names no single property, so it adds nothing to the list of requested properties.
 */
const crmObject = [
  id,
  ...lifecycle,
  archivedAt,
  described("properties", json, "Requested HubSpot CRM properties as returned by the API."),
  described("associations", json, "Associated record identifiers grouped by HubSpot object type."),
];
/**
 * Shared by contacts, companies, deals and tickets; notes define their own `owner_id` with a
 * different description.
 */
const owner = property(
  "owner_id",
  text,
  "HubSpot owner identifier; joins to owners.id.",
  "hubspot_owner_id",
);
/**
 * A function because the source of the last change differs: contacts pass `lastmodifieddate`,
 * while the others use the default. The column names stay the same, so the tables can be treated
 * alike.
 */
const dates = (lastModified = "hs_lastmodifieddate") => [
  property("created_date", timestamp, "Creation date as the CRM records it.", "createdate"),
  property("last_modified_date", timestamp, "Date of the last change to a property.", lastModified),
];

/**
 * The order of the columns is also the order in which their properties are requested.
 */
export const contactColumns = [
  ...crmObject,
  property("email", text, "Contact email address."),
  property("first_name", text, "Contact first name.", "firstname"),
  property("last_name", text, "Contact last name.", "lastname"),
  property("phone", text, "Contact phone number."),
  property("job_title", text, "Contact job title.", "jobtitle"),
  property("lifecycle_stage", text, "Contact lifecycle stage.", "lifecyclestage"),
  property("lead_status", text, "Contact lead status.", "hs_lead_status"),
  owner,
  property("company", text, "Name of the contact's company."),
  property("website", text, "Contact website."),
  ...dates("lastmodifieddate"),
];

/**
 * The two numeric columns differ in what they accept: an employee count with a fraction becomes
 * null, while a revenue may have one.
 */
export const companyColumns = [
  ...crmObject,
  property("name", text, "Company name."),
  property("domain", text, "Company domain name."),
  property("industry", text, "Company industry."),
  property("company_type", text, "Company type, such as prospect or partner.", "type"),
  property("phone", text, "Company phone number."),
  property("city", text, "Company city."),
  property("state", text, "Company state or region."),
  property("country", text, "Company country."),
  property("employee_count", integer, "Number of employees.", "numberofemployees"),
  property(
    "annual_revenue",
    decimal,
    "Company annual revenue in the portal currency.",
    "annualrevenue",
  ),
  property("lifecycle_stage", text, "Company lifecycle stage.", "lifecyclestage"),
  owner,
  ...dates(),
];

/**
 * The two closing flags stay separate, so a lost deal is one with `is_closed` true and
 * `is_closed_won` false. Either flag is null if its text is neither "true" nor "false".
 */
export const dealColumns = [
  ...crmObject,
  property("name", text, "Deal name.", "dealname"),
  property("amount", decimal, "Deal amount in the portal currency."),
  property("stage_id", text, "Deal stage identifier.", "dealstage"),
  property(
    "pipeline_id",
    text,
    "Deal pipeline identifier; joins to deal_pipelines.id.",
    "pipeline",
  ),
  property("close_date", timestamp, "When the deal closed or is expected to.", "closedate"),
  property("deal_type", text, "Deal type.", "dealtype"),
  property("is_closed", boolean, "Whether the deal is closed.", "hs_is_closed"),
  property("is_closed_won", boolean, "Whether the deal was won.", "hs_is_closed_won"),
  owner,
  ...dates(),
];

/**
 * Pipeline and stage are plain identifiers here; the pipeline sources of this connector read deal
 * pipelines only, so they hold no labels for tickets.
 */
export const ticketColumns = [
  ...crmObject,
  property("subject", text, "Ticket subject."),
  property("content", text, "Ticket description."),
  property("pipeline_id", text, "Ticket pipeline identifier.", "hs_pipeline"),
  property("stage_id", text, "Ticket stage identifier.", "hs_pipeline_stage"),
  property("priority", text, "Ticket priority.", "hs_ticket_priority"),
  property("category", text, "Ticket category.", "hs_ticket_category"),
  property("source", text, "Channel through which the ticket came in.", "source_type"),
  owner,
  ...dates(),
];

/**
 * Leaves out `dates()`, so a notes request names exactly four properties: the body, the timestamp,
 * the owner and the attachment ids.
 */
export const noteColumns = [
  ...crmObject,
  property("note_body", text, "Original note content, preserving HTML.", "hs_note_body"),
  property(
    "occurred_at",
    timestamp,
    "Activity timestamp determining the note position on the CRM timeline.",
    "hs_timestamp",
  ),
  property(
    "owner_id",
    text,
    "Note creator owner identifier; joins to owners.id.",
    "hubspot_owner_id",
  ),
  property(
    "attachment_ids",
    idList,
    "Array of attachment IDs, without attachment contents.",
    "hs_attachment_ids",
  ),
];

/**
 * Owners are not CRM objects with `properties`, so their values are read from the top level of the
 * record.
 */
export const ownerColumns = [
  id,
  described("email", text, "Owner email address."),
  described("first_name", text, "Owner first name.", "firstName"),
  described("last_name", text, "Owner last name.", "lastName"),
  described("user_id", integer, "Identifier of the owner's active user.", "userId"),
  described(
    "user_id_including_inactive",
    integer,
    "Identifier of the owner's user, even a deactivated one.",
    "userIdIncludingInactive",
  ),
  described("owner_type", text, "Owner type, such as PERSON or QUEUE.", "type"),
  described("teams", json, "Teams that the owner belongs to."),
  ...lifecycle,
];

/**
 * The stages stay together in one JSON cell here; `stageColumns` gives each stage its own row from
 * the same answer.
 */
export const pipelineColumns = [
  id,
  described("label", text, "Pipeline name."),
  described("display_order", integer, "Position among the pipelines.", "displayOrder"),
  described("stages", json, "Stages of the pipeline."),
  ...lifecycle,
  archivedAt,
];

/**
 * `pipeline_id` is filled by `fetchHubSpotPipelineRows`, which copies it from the enclosing
 * pipeline. The probability is lifted out of `metadata` and converted to a number, while the
 * `metadata` column keeps the original object.
 */
export const stageColumns = [
  id,
  described("pipeline_id", text, "Parent deal pipeline identifier; joins to deal_pipelines.id."),
  described("label", text, "Stage name."),
  described("display_order", integer, "Position in the pipeline.", "displayOrder"),
  described(
    "probability",
    decimal,
    "Probability that a deal in this stage closes.",
    "metadata.probability",
  ),
  described("metadata", json, "Settings of the stage."),
  described("write_permissions", text, "Who may change the stage.", "writePermissions"),
  ...lifecycle,
  archivedAt,
];
