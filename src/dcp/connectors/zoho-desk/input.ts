/** The input form of Zoho Desk's sources, and which of its fields each source uses. */
import { Effect, Schema } from "effect";
import {
  cappedMaxRows,
  commaList,
  maxRowsField,
  optionalField,
  textField,
  trimmed,
  undecodedInput,
} from "../frame/form-fields.ts";

/**
 * One form serves all the sources, so it also offers fields that the chosen source ignores.
 * `normalizeZohoDeskInput` clears those. The `order` values run from 0 to 8 without gaps, so a
 * field inserted in the middle shifts the ones after it.
 */
export const zohoDeskQueryInput = Schema.Struct({
  departmentIds: textField({
    title: "Department IDs",
    description: "Comma-separated Zoho Desk department IDs.",
    placeholder: "2389290000006907,2389290000006908",
    order: 0,
  }),
  status: textField({
    title: "Status",
    description: "Ticket status, or agent activation status for the agents source.",
    placeholder: "Open",
    order: 1,
  }),
  channel: textField({
    title: "Channel",
    description: "Ticket channel, for example Email, Web, Phone, or Chat.",
    placeholder: "Email",
    order: 2,
  }),
  priority: textField({
    title: "Priority",
    description: "Ticket priority, including portal-defined custom values.",
    placeholder: "High",
    order: 3,
  }),
  assignee: textField({
    title: "Assignee ID",
    description: "Ticket assignee ID, or Unassigned.",
    placeholder: "Unassigned",
    order: 4,
  }),
  receivedInDays: optionalField(Schema.Literal(15, 30, 90), {
    title: "Received in last",
    description: "Limit tickets to the last 15, 30, or 90 days.",
    widget: "select",
    order: 5,
  }),
  agentStatus: optionalField(Schema.Literal("ACTIVE", "DISABLED", "DELETED", "IMPORTED"), {
    title: "Agent status",
    description: "Activation status for the agents source.",
    widget: "select",
    order: 6,
  }),
  departmentEnabled: optionalField(Schema.Boolean, {
    title: "Enabled departments only",
    description: "Filter the departments source by enabled state.",
    widget: "checkbox",
    order: 7,
  }),
  maxRows: maxRowsField(8),
}).annotations({ identifier: "zohoDeskQueryInput" });

type Form = typeof zohoDeskQueryInput.Type;
/**
 * Derived from the form, so a source that lists a field the form does not have fails to compile.
 */
export type ZohoDeskFilter = keyof Form;
/**
 * Follows what `normalizeZohoDeskInput` returns, so a change to that object reaches the
 * fingerprint and the query as type errors.
 */
export type ZohoDeskInput = Effect.Effect.Success<ReturnType<typeof normalizeZohoDeskInput>>;

export const normalizeZohoDeskInput = Effect.fnUntraced(function* (
  input: unknown,
  sourceKey: string,
  filters: readonly ZohoDeskFilter[],
) {
  const raw = yield* undecodedInput(zohoDeskQueryInput, input);
  // Gives a field's value only if the source lists it. For contacts, a status of `Open` becomes
  // undefined here, then empty text, and is not sent.
  const given = <Filter extends ZohoDeskFilter>(filter: Filter) =>
    filters.includes(filter) ? raw[filter] : undefined;
  const receivedInDays = given("receivedInDays");
  const departmentEnabled = given("departmentEnabled");
  // The two optional fields are compared with undefined, not tested for truth, so a
  // `departmentEnabled` of false is kept. `maxRows` bypasses `given` because it applies to every
  // source.
  return {
    sourceKey,
    departmentIds: commaList(given("departmentIds")),
    status: trimmed(given("status")),
    channel: trimmed(given("channel")),
    priority: trimmed(given("priority")),
    assignee: trimmed(given("assignee")),
    agentStatus: given("agentStatus") ?? "",
    ...(receivedInDays !== undefined && { receivedInDays }),
    ...(departmentEnabled !== undefined && { departmentEnabled }),
    maxRows: cappedMaxRows(raw.maxRows),
  };
});
