/**
 * The results of node runs: their columns, as described by the warehouse or a connector, and the
 * status of a run.
 */
import { Schema } from "effect";
import { list, NonEmptyText, optional } from "./fields.ts";

export const ColumnValueType = Schema.Literal(
  "string",
  "number",
  "integer",
  "boolean",
  "date",
  "timestamp",
  "json",
  "unknown",
);
export type ColumnValueType = typeof ColumnValueType.Type;

/** `dataTypeID` is a PostgreSQL type OID, whatever the warehouse. */
export const NodeResultField = Schema.Struct({
  name: Schema.String,
  dataTypeID: Schema.JsonNumber,
});
export type NodeResultField = typeof NodeResultField.Type;

/** The schema of a result that a connector produced. */
export const NodeRunTabularSchema = Schema.Struct({
  fields: list(
    Schema.Struct({
      name: NonEmptyText,
      type: ColumnValueType,
      nullable: optional(Schema.Boolean),
      description: optional(NonEmptyText),
      displayFormat: optional(NonEmptyText),
    }),
  ),
  primaryKey: optional(list(NonEmptyText)),
});
export type NodeRunTabularSchema = typeof NodeRunTabularSchema.Type;

export const NodeRunStatus = Schema.Literal("ready", "failed", "pending");
export type NodeRunStatus = typeof NodeRunStatus.Type;
