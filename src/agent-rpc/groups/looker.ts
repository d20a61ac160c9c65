/**
 * The operations on the organisation's Looker. Ids are texts, except those of queries. A query's
 * `limit` is a text in results and a number in requests.
 */
import { Rpc, RpcGroup } from "@effect/rpc";
import { Schema } from "effect";
import { AgentRpcError, LookerApiError, LookerNotConfiguredError } from "../errors.ts";
import { AnyJson, list, nullable, optional } from "../records/fields.ts";

/**
 * Describes one column of a result from `LookerRunLook` or `LookerRunQuery`. The rows beside it
 * are `AnyJson`, so nothing here ties the keys or values of a row to these columns; a reader has
 * to match them itself. `type` is free text, so code that switches on it needs a fallback for a
 * value it does not know. The dimensions and measures of `LookerGetExplore` do not reuse this
 * struct because they also carry a description, so a change here does not reach them.
 */
export const LookerField = Schema.Struct({
  name: Schema.String,
  label: Schema.String,
  type: Schema.String,
});
/**
 * The decoded form of the schema above. It may share the schema's name because TypeScript keeps
 * types and values apart, and since it is derived, a field added to the struct appears here
 * without a second edit.
 */
export type LookerField = typeof LookerField.Type;

/**
 * The failure side shared by all the calls in this group. A member added here widens the error
 * type of all of them at once, and callers that match errors exhaustively then have to handle it.
 * Keeping the missing-configuration case apart from an API failure lets a caller tell the two
 * without reading message text.
 */
const callError = Schema.Union(LookerNotConfiguredError, LookerApiError, AgentRpcError);

/**
 * Declares names and schemas; handlers and clients are built from this value, so both sides must
 * agree on it. Results feed later calls: a dashboard element's `lookId` goes to `LookerGetLook` or
 * `LookerRunLook`, but it can be null and must be checked first. An explore's `modelName` and
 * `name` become the `modelName` and `exploreName` of `LookerGetExplore`. The model, view, fields,
 * filters and sorts of a look's query fit `LookerRunQuery` as they are, but its limit must be
 * converted: "500" fails `Schema.JsonNumber`, while 500 passes.
 */
export const AgentLookerRpcGroup = RpcGroup.make(
  Rpc.make("LookerListDashboards", {
    payload: {},
    success: Schema.Struct({
      dashboards: list(
        Schema.Struct({
          id: Schema.String,
          title: Schema.String,
          description: nullable(Schema.String),
          folderId: nullable(Schema.String),
          folderName: nullable(Schema.String),
          updatedAt: nullable(Schema.String),
        }),
      ),
    }),
    error: callError,
  }),
  Rpc.make("LookerGetDashboard", {
    payload: { dashboardId: Schema.String },
    success: Schema.Struct({
      dashboard: Schema.Struct({
        id: Schema.String,
        title: Schema.String,
        description: nullable(Schema.String),
        folderId: nullable(Schema.String),
        folderName: nullable(Schema.String),
        updatedAt: nullable(Schema.String),
        elementCount: Schema.JsonNumber,
      }),
      elements: list(
        Schema.Struct({
          id: Schema.String,
          title: nullable(Schema.String),
          type: Schema.String,
          lookId: nullable(Schema.String),
          queryId: nullable(Schema.JsonNumber),
        }),
      ),
    }),
    error: callError,
  }),
  Rpc.make("LookerGetLook", {
    payload: { lookId: Schema.String },
    success: Schema.Struct({
      look: Schema.Struct({
        id: Schema.String,
        title: Schema.String,
        description: nullable(Schema.String),
        folderId: nullable(Schema.String),
        queryId: Schema.JsonNumber,
        updatedAt: nullable(Schema.String),
      }),
      query: Schema.Struct({
        id: Schema.JsonNumber,
        model: Schema.String,
        view: Schema.String,
        fields: list(Schema.String),
        filters: optional(AnyJson),
        sorts: optional(list(Schema.String)),
        limit: optional(Schema.String),
      }),
    }),
    error: callError,
  }),
  Rpc.make("LookerListExplores", {
    payload: { modelName: optional(Schema.String) },
    success: Schema.Struct({
      explores: list(
        Schema.Struct({
          name: Schema.String,
          label: Schema.String,
          description: nullable(Schema.String),
          modelName: Schema.String,
          groupLabel: nullable(Schema.String),
        }),
      ),
    }),
    error: callError,
  }),
  Rpc.make("LookerGetExplore", {
    payload: { modelName: Schema.String, exploreName: Schema.String },
    success: Schema.Struct({
      explore: Schema.Struct({
        name: Schema.String,
        label: Schema.String,
        description: nullable(Schema.String),
        modelName: Schema.String,
        fields: Schema.Struct({
          dimensions: list(
            Schema.Struct({
              name: Schema.String,
              label: Schema.String,
              type: Schema.String,
              description: nullable(Schema.String),
              sqlCase: nullable(list(AnyJson)),
            }),
          ),
          measures: list(
            Schema.Struct({
              name: Schema.String,
              label: Schema.String,
              type: Schema.String,
              description: nullable(Schema.String),
            }),
          ),
        }),
      }),
    }),
    error: callError,
  }),
  Rpc.make("LookerRunLook", {
    payload: { lookId: Schema.String, limit: optional(Schema.JsonNumber) },
    success: Schema.Struct({
      lookId: Schema.String,
      rowCount: Schema.JsonNumber,
      fields: list(LookerField),
      data: list(AnyJson),
      sql: optional(Schema.String),
    }),
    error: callError,
  }),
  Rpc.make("LookerRunQuery", {
    payload: {
      model: Schema.String,
      view: Schema.String,
      fields: list(Schema.String),
      filters: optional(AnyJson),
      sorts: optional(list(Schema.String)),
      limit: optional(Schema.JsonNumber),
    },
    success: Schema.Struct({
      rowCount: Schema.JsonNumber,
      fields: list(LookerField),
      data: list(AnyJson),
      sql: optional(Schema.String),
    }),
    error: callError,
  }),
  Rpc.make("LookerCreateLook", {
    payload: {
      title: Schema.String,
      description: optional(Schema.String),
      model: Schema.String,
      view: Schema.String,
      fields: list(Schema.String),
      filters: optional(AnyJson),
      sorts: optional(list(Schema.String)),
      limit: optional(Schema.JsonNumber),
      folderId: optional(Schema.String),
    },
    success: Schema.Struct({
      look: Schema.Struct({
        id: Schema.String,
        title: Schema.String,
        description: nullable(Schema.String),
        queryId: Schema.JsonNumber,
        folderId: nullable(Schema.String),
        createdAt: Schema.String,
      }),
      message: Schema.String,
    }),
    error: callError,
  }),
);
