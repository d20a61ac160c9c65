/** The operations on the organisation's Amplitude. Dates (`start`, `end`) are texts. */
import { Rpc, RpcGroup } from "@effect/rpc";
import { Schema } from "effect";
import { AgentRpcError, AmplitudeApiError, AmplitudeNotConfiguredError } from "../errors.ts";
import { AnyJson, list, mapOf, nullable, optional } from "../records/fields.ts";

/** The result of every query that can be shown as a chart. */
export const AmplitudeRows = Schema.Struct({ rows: list(mapOf(AnyJson)) });
export type AmplitudeRows = typeof AmplitudeRows.Type;

export const AmplitudeProperty = Schema.Struct({
  name: Schema.String,
  description: nullable(Schema.String),
  type: nullable(Schema.String),
});
export type AmplitudeProperty = typeof AmplitudeProperty.Type;

export const AmplitudeInterval = Schema.Literal(1, 7, 30);
export type AmplitudeInterval = typeof AmplitudeInterval.Type;

const callError = Schema.Union(AmplitudeNotConfiguredError, AmplitudeApiError, AgentRpcError);

export const AgentAmplitudeRpcGroup = RpcGroup.make(
  Rpc.make("AmplitudeListEventTypes", {
    payload: {},
    success: Schema.Struct({
      eventTypes: list(
        Schema.Struct({
          name: Schema.String,
          description: nullable(Schema.String),
          category: nullable(Schema.String),
        }),
      ),
    }),
    error: callError,
  }),
  Rpc.make("AmplitudeGetEventProperties", {
    payload: { eventType: Schema.String },
    success: Schema.Struct({ properties: list(AmplitudeProperty) }),
    error: callError,
  }),
  Rpc.make("AmplitudeListUserProperties", {
    payload: {},
    success: Schema.Struct({ properties: list(AmplitudeProperty) }),
    error: callError,
  }),
  Rpc.make("AmplitudeListCohorts", {
    payload: {},
    success: Schema.Struct({
      cohorts: list(
        Schema.Struct({
          id: Schema.String,
          name: Schema.String,
          description: nullable(Schema.String),
          size: optional(Schema.JsonNumber),
          lastComputed: optional(Schema.String),
        }),
      ),
    }),
    error: callError,
  }),
  Rpc.make("AmplitudeGetCohort", {
    payload: { cohortId: Schema.String },
    success: Schema.Struct({
      cohort: Schema.Struct({
        id: Schema.String,
        name: Schema.String,
        description: nullable(Schema.String),
        definition: AnyJson,
        size: optional(Schema.JsonNumber),
        lastComputed: optional(Schema.String),
      }),
    }),
    error: callError,
  }),
  Rpc.make("AmplitudeGetEventVolume", {
    payload: {},
    success: Schema.Struct({
      events: list(Schema.Struct({ name: Schema.String, totals: Schema.JsonNumber })),
    }),
    error: callError,
  }),
  Rpc.make("AmplitudeRunSegmentation", {
    payload: {
      event: Schema.String,
      start: Schema.String,
      end: Schema.String,
      metric: optional(Schema.Literal("totals", "uniques", "pct_dau", "average")),
      interval: optional(AmplitudeInterval),
      groupBy: optional(Schema.String),
      groupByType: optional(Schema.Literal("event", "user")),
      filters: optional(
        list(
          Schema.Struct({
            subprop_type: Schema.Literal("event", "user"),
            subprop_key: Schema.String,
            subprop_op: Schema.Literal(
              "is",
              "is not",
              "contains",
              "does not contain",
              "greater",
              "less",
            ),
            subprop_value: list(Schema.String),
          }),
        ),
      ),
    },
    success: AmplitudeRows,
    error: callError,
  }),
  Rpc.make("AmplitudeRunFunnel", {
    payload: {
      events: list(Schema.Struct({ event_type: Schema.String })),
      start: Schema.String,
      end: Schema.String,
      conversionWindow: optional(Schema.JsonNumber),
      groupBy: optional(Schema.String),
    },
    success: AmplitudeRows,
    error: callError,
  }),
  Rpc.make("AmplitudeRunRetention", {
    payload: {
      startEvent: Schema.String,
      returnEvent: Schema.String,
      start: Schema.String,
      end: Schema.String,
      retentionType: optional(Schema.Literal("n-day", "unbounded", "bracket")),
    },
    success: AmplitudeRows,
    error: callError,
  }),
  Rpc.make("AmplitudeListExperiments", {
    payload: { cursor: optional(Schema.String) },
    success: Schema.Struct({
      experiments: list(
        Schema.Struct({
          id: Schema.String,
          name: Schema.String,
          status: Schema.String,
          startDate: nullable(Schema.String),
          endDate: nullable(Schema.String),
        }),
      ),
      nextCursor: optional(Schema.String),
    }),
    error: callError,
  }),
  Rpc.make("AmplitudeGetExperiment", {
    payload: { experimentId: Schema.String },
    success: Schema.Struct({
      experiment: Schema.Struct({
        id: Schema.String,
        name: Schema.String,
        status: Schema.String,
        variants: list(Schema.Struct({ key: Schema.String })),
        targetSegments: optional(AnyJson),
        rolledOutVariant: nullable(Schema.String),
        startDate: nullable(Schema.String),
        endDate: nullable(Schema.String),
      }),
    }),
    error: callError,
  }),
  Rpc.make("AmplitudeListFlags", {
    payload: { cursor: optional(Schema.String) },
    success: Schema.Struct({
      flags: list(
        Schema.Struct({
          id: Schema.String,
          key: Schema.String,
          name: Schema.String,
          enabled: Schema.Boolean,
        }),
      ),
      nextCursor: optional(Schema.String),
    }),
    error: callError,
  }),
  Rpc.make("AmplitudeGetFlag", {
    payload: { flagId: Schema.String },
    success: Schema.Struct({
      flag: Schema.Struct({
        id: Schema.String,
        key: Schema.String,
        name: Schema.String,
        enabled: Schema.Boolean,
        variants: list(Schema.Struct({ key: Schema.String })),
      }),
    }),
    error: callError,
  }),
  Rpc.make("AmplitudeGetExperimentDeployments", {
    payload: { experimentId: Schema.String },
    success: Schema.Struct({
      deployments: list(
        Schema.Struct({ id: Schema.String, key: Schema.String, label: Schema.String }),
      ),
    }),
    error: callError,
  }),
  Rpc.make("AmplitudeGetActiveUsers", {
    payload: {
      start: Schema.String,
      end: Schema.String,
      metric: optional(Schema.Literal("new", "active")),
      interval: optional(AmplitudeInterval),
      groupBy: optional(Schema.String),
      s: optional(Schema.String),
    },
    success: AmplitudeRows,
    error: callError,
  }),
  Rpc.make("AmplitudeGetSessionLength", {
    payload: {
      start: Schema.String,
      end: Schema.String,
      binTimeUnit: optional(Schema.Literal("hours", "minutes", "seconds")),
      binMin: optional(Schema.JsonNumber),
      binMax: optional(Schema.JsonNumber),
      binSize: optional(Schema.JsonNumber),
    },
    success: AmplitudeRows,
    error: callError,
  }),
  Rpc.make("AmplitudeGetAvgSessionLength", {
    payload: { start: Schema.String, end: Schema.String },
    success: AmplitudeRows,
    error: callError,
  }),
  Rpc.make("AmplitudeGetSessionsPerUser", {
    payload: { start: Schema.String, end: Schema.String },
    success: AmplitudeRows,
    error: callError,
  }),
  Rpc.make("AmplitudeGetUserComposition", {
    payload: {
      start: Schema.String,
      end: Schema.String,
      property: Schema.String,
      isCustomProperty: optional(Schema.Boolean),
    },
    success: AmplitudeRows,
    error: callError,
  }),
  Rpc.make("AmplitudeSearchUsers", {
    payload: { user: Schema.String },
    success: Schema.Struct({
      matches: list(Schema.Struct({ userId: Schema.String, amplitudeId: Schema.JsonNumber })),
      type: Schema.String,
    }),
    error: callError,
  }),
  Rpc.make("AmplitudeGetUserActivity", {
    payload: {
      amplitudeId: Schema.String,
      offset: optional(Schema.JsonNumber),
      limit: optional(Schema.JsonNumber),
      direction: optional(Schema.Literal("earliest", "latest")),
    },
    success: Schema.Struct({
      userData: AnyJson,
      rows: list(mapOf(AnyJson)),
      totalEvents: Schema.JsonNumber,
      returnedEvents: Schema.JsonNumber,
    }),
    error: callError,
  }),
  Rpc.make("AmplitudeGetRealtimeUsers", {
    payload: {},
    success: Schema.Struct({ data: AnyJson }),
    error: callError,
  }),
  Rpc.make("AmplitudeGetRevenue", {
    payload: {
      start: Schema.String,
      end: Schema.String,
      metric: optional(Schema.Literal(0, 1, 2, 3)),
      interval: optional(AmplitudeInterval),
      groupBy: optional(Schema.String),
    },
    success: AmplitudeRows,
    error: callError,
  }),
  Rpc.make("AmplitudeGetChart", {
    payload: { chartId: Schema.String },
    success: AmplitudeRows,
    error: callError,
  }),
);
