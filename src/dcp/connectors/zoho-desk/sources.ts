/** Zoho Desk's sources and their columns. A source's key is also the last part of its URL path. */
import {
  type CellType,
  type Column,
  column,
  flag,
  identifier,
  integerOrNull,
  json,
  numberOrNull,
  numeric,
  text,
} from "../frame/columns.ts";
import type { Query } from "../frame/requests.ts";
import type { SourceTexts } from "../frame/source-definitions.ts";
import type { ZohoDeskFilter } from "./input.ts";

/**
 * Holds what differs between the sources, so that one `fetchRows` can read them all. `filters`
 * acts earlier, when the input is normalized, while `pageSize`, `fixedQuery` and `columns` shape
 * the requests and the rows.
 */
export interface ZohoDeskSource extends SourceTexts {
  /**
   * The most records to ask for at once, which a small `maxRows` can lower. It also sets the step
   * between page starts, so pages of 200 reach the last permitted index in 25 requests and pages
   * of 100 need 50.
   */
  readonly pageSize: number;
  /**
   * Sent with every page. `fetchRows` spreads it before the user's filters, so a parameter that it
   * also sets there, such as `status`, would be replaced even when the filter is empty. For
   * tickets, `include` asks for the related records that columns such as `contact.firstName` read.
   */
  readonly fixedQuery?: Query;
  /**
   * These are names of form fields, not of Zoho's parameters: `agentStatus` is sent as `status`,
   * and `departmentEnabled` as `isEnabled`. A source should not list both `status` and
   * `agentStatus`, because they share one parameter and a filled `status` would win. An empty
   * list, as for contacts, means that no filter reaches the request.
   */
  readonly filters: readonly ZohoDeskFilter[];
  /**
   * Used both to read the records and to declare the schema of the result, so the two agree. One
   * column must be named `id`, because `fetchRows` takes the key for dropping repeated records
   * from it.
   */
  readonly columns: readonly Column[];
}

/**
 * Works in two steps, so that counts sent as text are accepted but fractions are not rounded. The
 * text `3` becomes the number 3, while `3.5` is read as a number first and then becomes null
 * because it is not whole.
 */
const integer: CellType = { type: "integer", read: (value) => integerOrNull(numberOrNull(value)) };
const timestamp: CellType = {
  type: "timestamp",
  // Keeps the text exactly as Zoho sent it, without parsing or trimming, so a malformed date
  // passes through unchanged. Text of only spaces becomes null, and so does any value that is not
  // text, such as a number.
  read: (value) => (typeof value === "string" && value.trim() !== "" ? value : null),
};

/** A column whose name in Zoho's records is the same, but in camel case. */
const member = (name: string, cell: CellType) =>
  column(
    name,
    cell,
    name.replace(/_(.)/g, (_, letter: string) => letter.toUpperCase()),
  );

/**
 * The keys go straight into the request, so `tickets` is read from `/api/v1/tickets`, and renaming
 * a key changes the address. `member` fits where only the spelling differs: `sub_category` is read
 * from `subCategory`. Other names need `column` with an explicit third argument. `on_hold_time` is
 * such a case, since `member` would look for `onHoldTime` while the record has `onholdTime`. A
 * dotted name such as `contact.account.accountName` leads into nested records.
 */
export const zohoDeskSources: Readonly<Record<string, ZohoDeskSource>> = {
  tickets: {
    label: "Tickets",
    description:
      "External support tickets with status, priority, channel, ownership, and response dates.",
    notes:
      "Snapshot of Zoho Desk tickets. Join to contacts on contact_id, agents on assignee_id, and departments on department_id.",
    pageSize: 100,
    fixedQuery: { include: "contacts,assignee,departments,team,isRead", sortBy: "-createdTime" },
    filters: ["departmentIds", "status", "channel", "priority", "assignee", "receivedInDays"],
    columns: [
      member("id", identifier),
      member("ticket_number", text),
      member("subject", text),
      member("status", text),
      member("status_type", text),
      member("priority", text),
      member("channel", text),
      member("channel_code", text),
      member("classification", text),
      member("category", text),
      member("sub_category", text),
      member("language", text),
      member("department_id", identifier),
      member("contact_id", identifier),
      member("account_id", identifier),
      member("assignee_id", identifier),
      member("team_id", identifier),
      member("product_id", identifier),
      member("email", text),
      member("phone", text),
      member("created_time", timestamp),
      member("modified_time", timestamp),
      member("due_date", timestamp),
      member("response_due_date", timestamp),
      member("customer_response_time", timestamp),
      member("closed_time", timestamp),
      column("on_hold_time", timestamp, "onholdTime"),
      member("thread_count", integer),
      member("comment_count", integer),
      member("shared_count", integer),
      member("is_read", flag),
      member("is_spam", flag),
      member("web_url", text),
      column("contact_first_name", text, "contact.firstName"),
      column("contact_last_name", text, "contact.lastName"),
      column("contact_email", text, "contact.email"),
      column("contact_phone", text, "contact.phone"),
      column("contact_mobile", text, "contact.mobile"),
      column("account_name", text, "contact.account.accountName"),
      column("assignee_first_name", text, "assignee.firstName"),
      column("assignee_last_name", text, "assignee.lastName"),
      column("assignee_email", text, "assignee.email"),
      column("department_name", text, "department.name"),
      column("team_name", text, "team.name"),
      member("custom_fields", json),
      member("source", json),
    ],
  },
  contacts: {
    label: "Contacts",
    description: "People who submit or participate in support requests.",
    notes:
      "Snapshot of Zoho Desk contacts. Contains customer PII such as email and phone. Join to tickets on contact_id.",
    pageSize: 100,
    fixedQuery: { sortBy: "-createdTime" },
    filters: [],
    columns: [
      member("id", identifier),
      member("first_name", text),
      member("last_name", text),
      member("email", text),
      member("secondary_email", text),
      member("phone", text),
      member("mobile", text),
      member("type", text),
      member("account_id", identifier),
      member("owner_id", identifier),
      member("created_time", timestamp),
      member("modified_time", timestamp),
      member("is_anonymous", flag),
      member("is_end_user", flag),
      member("is_spam", flag),
      member("web_url", text),
      column("happiness_good_percentage", numeric, "customerHappiness.goodPercentage"),
      column("happiness_ok_percentage", numeric, "customerHappiness.okPercentage"),
      column("happiness_bad_percentage", numeric, "customerHappiness.badPercentage"),
      member("custom_fields", json),
    ],
  },
  agents: {
    label: "Agents",
    description: "Support agents, activation state, roles, and departments.",
    notes:
      "Snapshot of Zoho Desk agents. Join to tickets on assignee_id and use department_ids for staffing analysis.",
    pageSize: 200,
    filters: ["departmentIds", "agentStatus"],
    columns: [
      member("id", identifier),
      member("name", text),
      member("first_name", text),
      member("last_name", text),
      column("email", text, "emailId"),
      member("phone", text),
      member("mobile", text),
      column("extension", text, "extn"),
      member("status", text),
      member("role_permission_type", text),
      member("role_id", identifier),
      member("profile_id", identifier),
      member("zuid", identifier),
      member("time_zone", text),
      column("language_code", text, "langCode"),
      member("country_code", text),
      member("is_confirmed", flag),
      member("is_zia_agent", flag),
      column("about", text, "aboutInfo"),
      column("department_ids", json, "associatedDepartmentIds"),
      column("chat_department_ids", json, "associatedChatDepartmentIds"),
      column("channel_expertise", json, "channelExpert"),
    ],
  },
  departments: {
    label: "Departments",
    description: "Support departments and customer-portal visibility settings.",
    notes: "Snapshot of Zoho Desk departments. Join to tickets on department_id.",
    pageSize: 200,
    filters: ["departmentEnabled"],
    columns: [
      member("id", identifier),
      member("name", text),
      column("customer_portal_name", text, "nameInCustomerPortal"),
      member("description", text),
      member("creator_id", identifier),
      member("created_time", timestamp),
      member("chat_status", text),
      member("is_default", flag),
      member("is_enabled", flag),
      member("is_visible_in_customer_portal", flag),
      member("is_assign_to_team_enabled", flag),
      member("has_logo", flag),
    ],
  },
};
