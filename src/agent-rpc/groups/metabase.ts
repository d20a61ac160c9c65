/** The operations on the organisation's Metabase. The cloud makes the calls to Metabase. */
import { Rpc, RpcGroup } from "@effect/rpc";
import { Schema } from "effect";
import { AgentRpcError, MetabaseApiError, MetabaseNotConfiguredError } from "../errors.ts";
import { AnyJson, list, nullable, optional } from "../records/fields.ts";

/**
 * Describes one column of a result from `MetabaseExecuteCard` or `MetabaseExecuteQuery`. The rows
 * there are plain lists without column names, so position is what links a value to its column:
 * with columns `id` and `total`, the row [7, 12.5] reads as id 7 and total 12.5. Reordering or
 * dropping a column without doing the same to the rows would shift the values under wrong
 * headings.
 */
export const MetabaseColumn = Schema.Struct({
  name: Schema.String,
  displayName: Schema.String,
  type: Schema.String,
});
/**
 * Derived from the schema, so the struct above is the one place to edit. The columns in
 * `MetabaseGetSchema` are a separate inline struct with a semantic type and a description, and do
 * not follow changes made here.
 */
export type MetabaseColumn = typeof MetabaseColumn.Type;

/**
 * One value passed to a saved card by `MetabaseExecuteCard`. `target` must be a list, but its
 * items and `value` may be any JSON, so a badly formed target is not caught by this schema.
 * `MetabaseExecuteQuery` has no such list; its SQL text has to be complete when it is sent.
 */
export const MetabaseCardParameter = Schema.Struct({
  type: Schema.String,
  target: list(AnyJson),
  value: AnyJson,
});
export type MetabaseCardParameter = typeof MetabaseCardParameter.Type;

/**
 * Used as the error of all the calls in this group, so that a caller can handle failures in one
 * place. One partial failure does not travel this way: `MetabaseCreateCard` can report a dashboard
 * problem inside its success value.
 */
const callError = Schema.Union(MetabaseNotConfiguredError, MetabaseApiError, AgentRpcError);

/**
 * Ids are numbers here, so a card id sent as "12" fails to decode where 12 passes. Where
 * `databaseId` may be left out, `MetabaseExecuteQuery` and `MetabaseGetSchema` return the id of
 * the database in their result. In `MetabaseCreateCard` the placement is required, while
 * `dashboardId` and `newDashboardName` are separate optional fields that the schema does not tie
 * to it. Its success always holds a card, so `dashboardError` comes together with a card; a caller
 * that repeats the call because of that text would ask for a second card.
 */
export const AgentMetabaseRpcGroup = RpcGroup.make(
  Rpc.make("MetabaseListDashboards", {
    payload: {},
    success: Schema.Struct({
      dashboards: list(
        Schema.Struct({
          id: Schema.JsonNumber,
          name: Schema.String,
          description: nullable(Schema.String),
          updatedAt: Schema.String,
        }),
      ),
    }),
    error: callError,
  }),
  Rpc.make("MetabaseGetDashboard", {
    payload: { dashboardId: Schema.JsonNumber },
    success: Schema.Struct({
      dashboard: Schema.Struct({
        id: Schema.JsonNumber,
        name: Schema.String,
        description: nullable(Schema.String),
        updatedAt: Schema.String,
        cardCount: Schema.JsonNumber,
      }),
      cards: list(
        Schema.Struct({
          cardId: nullable(Schema.JsonNumber),
          name: optional(Schema.String),
          description: optional(Schema.String),
          displayType: optional(Schema.String),
          queryType: optional(Schema.String),
        }),
      ),
    }),
    error: callError,
  }),
  Rpc.make("MetabaseGetCard", {
    payload: { cardId: Schema.JsonNumber },
    success: Schema.Struct({
      card: Schema.Struct({
        id: Schema.JsonNumber,
        name: Schema.String,
        description: nullable(Schema.String),
        displayType: Schema.String,
        queryType: Schema.Literal("native", "query"),
        databaseId: Schema.JsonNumber,
        sql: optional(Schema.String),
        queryBuilderConfig: optional(AnyJson),
        visualizationSettings: AnyJson,
      }),
    }),
    error: callError,
  }),
  Rpc.make("MetabaseExecuteCard", {
    payload: { cardId: Schema.JsonNumber, parameters: optional(list(MetabaseCardParameter)) },
    success: Schema.Struct({
      cardId: Schema.JsonNumber,
      rowCount: Schema.JsonNumber,
      columns: list(MetabaseColumn),
      rows: list(list(AnyJson)),
      executedQuery: optional(Schema.String),
    }),
    error: callError,
  }),
  Rpc.make("MetabaseExecuteQuery", {
    payload: { sql: Schema.String, databaseId: optional(Schema.JsonNumber) },
    success: Schema.Struct({
      databaseId: Schema.JsonNumber,
      rowCount: Schema.JsonNumber,
      columns: list(MetabaseColumn),
      rows: list(list(AnyJson)),
    }),
    error: callError,
  }),
  Rpc.make("MetabaseGetSchema", {
    payload: { databaseId: optional(Schema.JsonNumber) },
    success: Schema.Struct({
      database: Schema.Struct({
        id: Schema.JsonNumber,
        name: Schema.String,
        engine: Schema.String,
      }),
      tables: list(
        Schema.Struct({
          name: Schema.String,
          schema: nullable(Schema.String),
          description: nullable(Schema.String),
          columns: list(
            Schema.Struct({
              name: Schema.String,
              displayName: Schema.String,
              type: Schema.String,
              semanticType: nullable(Schema.String),
              description: nullable(Schema.String),
            }),
          ),
        }),
      ),
    }),
    error: callError,
  }),
  Rpc.make("MetabaseCreateCard", {
    payload: {
      name: Schema.String,
      description: optional(Schema.String),
      sql: Schema.String,
      databaseId: optional(Schema.JsonNumber),
      display: optional(
        Schema.Literal("table", "bar", "line", "area", "pie", "scalar", "row", "funnel", "scatter"),
      ),
      visualizationSettings: optional(AnyJson),
      collectionId: optional(Schema.JsonNumber),
      dashboardPlacement: Schema.Literal("none", "existing", "new"),
      dashboardId: optional(Schema.JsonNumber),
      newDashboardName: optional(Schema.String),
    },
    success: Schema.Struct({
      card: Schema.Struct({
        id: Schema.JsonNumber,
        name: Schema.String,
        description: nullable(Schema.String),
        display: Schema.String,
        createdAt: Schema.String,
      }),
      dashboard: optional(
        Schema.Struct({
          dashboardId: Schema.JsonNumber,
          dashboardName: Schema.String,
          isNew: Schema.Boolean,
        }),
      ),
      dashboardError: optional(Schema.String),
      message: Schema.String,
    }),
    error: callError,
  }),
);
