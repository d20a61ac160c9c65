/**
 * The cloud's metadata about the datasets that an agent's SQL may use: columns with statistics, and
 * the documented dimensions, measures and joins. Used to validate SQL.
 */
import { Schema } from "effect";
import { WAREHOUSE_DIALECTS } from "../../sql/dialect-keys.ts";
import { boundedText, list, mapOf, nullable, optional } from "./fields.ts";

/**
 * Takes over every key of WAREHOUSE_DIALECTS and adds "duckdb", so a dialect added to that list is
 * accepted here without a further change.
 */
export const WarehouseDialect = Schema.Literal(...WAREHOUSE_DIALECTS, "duckdb");
export type WarehouseDialect = typeof WarehouseDialect.Type;

/**
 * Only `type` is required. The other parts are optional for each dialect, so code cannot conclude
 * from the type that a project, schema or database is present.
 */
export const WarehouseConnectionContext = Schema.Struct({
  type: WarehouseDialect,
  projectId: optional(Schema.String),
  schema: optional(Schema.String),
  database: optional(Schema.String),
});
export type WarehouseConnectionContext = typeof WarehouseConnectionContext.Type;

/**
 * A list of 50 `enumValues` passes, but one of 51 is refused rather than cut, and the failure
 * spreads to the catalog entry that contains the column. The writer must therefore shorten or omit
 * the list. `nullPercentage` has no range check: 0.25 and 25 both decode, so the schema does not
 * settle the scale.
 */
export const ColumnStatistics = Schema.Struct({
  distinctValues: optional(Schema.JsonNumber),
  nullPercentage: optional(Schema.JsonNumber),
  enumValues: optional(list(Schema.String).pipe(Schema.maxItems(50))),
  lastUpdated: optional(Schema.String),
});
export type ColumnStatistics = typeof ColumnStatistics.Type;

/** The fields that both kinds of documented joins share. */
export const DatasetJoinFields = Schema.Struct({
  id: optional(Schema.String),
  relationship: Schema.String,
  foreignDatasetId: optional(Schema.String),
  joinIntent: optional(nullable(Schema.Literal("restrictive", "enrichment"))),
  preserveBasePopulation: optional(nullable(Schema.Boolean)),
  temporalField: optional(nullable(Schema.String)),
  temporalOperator: optional(nullable(Schema.Literal("<", "<=", ">", ">="))),
});
/**
 * `conditionType`, which each kind of join adds to these fields, decides what else is allowed. A
 * "field" join needs both column names and permits `onSql` only as null or absent; a "predicate"
 * join is the reverse. For example, a predicate join with `localField` set to "id" matches neither
 * kind and fails.
 */
export type DatasetJoinFields = typeof DatasetJoinFields.Type;

/** Joins one column to another. */
const FieldJoin = Schema.Struct({
  ...DatasetJoinFields.fields,
  conditionType: Schema.Literal("field"),
  localField: Schema.String,
  foreignField: Schema.String,
  onSql: optional(Schema.Null),
});

/** Joins on any SQL condition. */
const PredicateJoin = Schema.Struct({
  ...DatasetJoinFields.fields,
  conditionType: Schema.Literal("predicate"),
  localField: optional(Schema.Null),
  foreignField: optional(Schema.Null),
  onSql: Schema.String,
});

/**
 * A dataset with columns but no documentation is valid, since `dimensions`, `measures` and `joins`
 * may be absent. A documented measure must have its `sql`, while a dimension's may be null or
 * missing, so code that expands dimensions has to handle that case.
 */
export const DatasetCatalogEntry = Schema.Struct({
  id: Schema.String,
  name: Schema.String,
  databaseId: Schema.String,
  columnSchema: list(
    Schema.Struct({
      name: Schema.String,
      type: Schema.String,
      statistics: optional(ColumnStatistics),
    }),
  ),
  dimensions: optional(
    mapOf(
      Schema.Struct({
        id: optional(Schema.String),
        name: Schema.String,
        type: Schema.String,
        sql: optional(nullable(Schema.String)),
        primaryKey: optional(nullable(Schema.Boolean)),
        subQuery: optional(nullable(Schema.Boolean)),
        canSegment: optional(nullable(Schema.Boolean)),
      }),
    ),
  ),
  measures: optional(
    mapOf(
      Schema.Struct({
        id: optional(Schema.String),
        name: Schema.String,
        type: Schema.String,
        sql: Schema.String,
      }),
    ),
  ),
  joins: optional(mapOf(Schema.Union(FieldJoin, PredicateJoin))),
  missing: optional(Schema.Boolean),
  deprecated: optional(Schema.Boolean),
  access: optional(Schema.Literal("public", "hidden")),
  tableMetadata: optional(nullable(Schema.Struct({ rowCount: optional(Schema.JsonNumber) }))),
  documentationSourceId: optional(Schema.String),
});
export type DatasetCatalogEntry = typeof DatasetCatalogEntry.Type;

/** The name of a table or dataset, as written in SQL or by the agent. */
export const DatasetReference = boundedText(1, 500);
export type DatasetReference = typeof DatasetReference.Type;

/**
 * "v1:" and exactly 64 lowercase hexadecimal digits, 67 characters in all. A bare hash or one with
 * uppercase digits fails. The same form is used in requests and in answers, so a revision received
 * can be sent back unchanged in `knownRevisions`.
 */
export const DatasetRevision = Schema.String.pipe(Schema.pattern(/^v1:[0-9a-f]{64}$/));
export type DatasetRevision = typeof DatasetRevision.Type;

/** `knownRevisions` lists the revisions that the caller already has. */
export const SqlValidationMetadataRequest = Schema.Struct({
  analyticalDatabaseConfigId: Schema.UUID,
  references: list(DatasetReference).pipe(Schema.maxItems(100)),
  knownRevisions: optional(
    list(Schema.Struct({ name: DatasetReference, revision: DatasetRevision })).pipe(
      Schema.maxItems(100),
    ),
  ),
  reportUnresolved: optional(Schema.Boolean),
});
/**
 * The two limits of 100 count separately: 100 references together with 100 known revisions are
 * accepted, but 101 of either fail the request. A caller with more must split them.
 */
export type SqlValidationMetadataRequest = typeof SqlValidationMetadataRequest.Type;

/**
 * Check `_tag` first, because "Unavailable" carries a message and no tables. In a "Ready" answer a
 * table has a name and a revision but may lack `dataset`, so a listed table does not guarantee
 * column metadata. `unresolved` has the same limit as the request's `references`, which leaves
 * room to report each of them; its `suggestions` may be empty.
 */
export const SqlValidationMetadata = Schema.Union(
  Schema.TaggedStruct("Ready", {
    context: WarehouseConnectionContext,
    tables: list(
      Schema.Struct({
        name: Schema.String,
        revision: DatasetRevision,
        dataset: optional(DatasetCatalogEntry),
      }),
    ),
    unresolved: optional(
      list(
        Schema.Struct({
          reference: DatasetReference,
          suggestions: list(Schema.String).pipe(Schema.maxItems(3)),
        }),
      ).pipe(Schema.maxItems(100)),
    ),
  }),
  Schema.TaggedStruct("Unavailable", { message: Schema.String }),
);
export type SqlValidationMetadata = typeof SqlValidationMetadata.Type;
