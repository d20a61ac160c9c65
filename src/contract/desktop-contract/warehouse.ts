/** Records about the contents of warehouses. The warehouse process sends them too. */
import { Schema } from "effect";
import {
  NonEmptyString,
  OptionalBoolean,
  OptionalText,
  OptionalTextList,
  TextList,
  TextOrNull,
} from "./fields.ts";

/** Patterns for the names of the schemas to scan. The warehouse process applies them. */
export const SchemaFilter = Schema.Struct({
  include: OptionalTextList,
  exclude: OptionalTextList,
});

/** The input is the account's name itself, not a record. */
export const SnowflakeAccountSchema = NonEmptyString;

export const SnowflakeSchemaScanParams = Schema.Struct({
  account: NonEmptyString,
  warehouse: OptionalText,
  database: OptionalText,
  role: OptionalText,
  schemaFilter: Schema.optional(SchemaFilter),
});

export const SchemaScanColumn = Schema.Struct({ name: NonEmptyString, type: NonEmptyString });

export const SchemaScanResult = Schema.Struct({
  type: Schema.Literal("schema_scan"),
  /** Each table's name, with its schema, and the table's columns. */
  tables: Schema.Array(Schema.Tuple(Schema.String, Schema.Array(SchemaScanColumn))),
});

export const SnowflakeRole = Schema.Struct({
  name: NonEmptyString,
  status: Schema.Literal("available", "oauth_blocked", "unavailable"),
});

export const SnowflakeMetadata = Schema.Struct({
  currentWarehouse: TextOrNull,
  currentDatabase: TextOrNull,
  currentRole: TextOrNull,
  warehouses: TextList,
  databases: TextList,
  roles: Schema.Array(SnowflakeRole),
});

export const BigQuerySchemaScanParams = Schema.Struct({
  projectId: NonEmptyString,
  location: NonEmptyString,
});

export const BigQueryProject = Schema.Struct({
  projectId: NonEmptyString,
  friendlyName: OptionalText,
  numericId: OptionalText,
});
export const BigQueryProjectList = Schema.Struct({ projects: Schema.Array(BigQueryProject) });

export const DatabricksWarehouseState = Schema.Literal(
  "STARTING",
  "RUNNING",
  "STOPPING",
  "STOPPED",
  "DELETING",
  "DELETED",
);

export const DatabricksWarehouse = Schema.Struct({
  id: NonEmptyString,
  name: NonEmptyString,
  state: DatabricksWarehouseState,
  httpPath: NonEmptyString,
  clusterSize: OptionalText,
  warehouseType: Schema.optional(Schema.Literal("CLASSIC", "PRO")),
  enableServerlessCompute: OptionalBoolean,
});
export const DatabricksWarehouseList = Schema.Struct({
  warehouses: Schema.Array(DatabricksWarehouse),
});

/** The input of every channel that needs only the host of a Databricks workspace. */
export const DatabricksHostParams = Schema.Struct({ host: NonEmptyString });

export const DatabricksCatalog = Schema.Struct({ name: NonEmptyString, comment: OptionalText });
export const DatabricksCatalogList = Schema.Struct({ catalogs: Schema.Array(DatabricksCatalog) });

export const DatabricksSchemaListParams = Schema.Struct({
  host: NonEmptyString,
  catalog: NonEmptyString,
});
export const DatabricksSchemaEntry = Schema.Struct({
  name: NonEmptyString,
  catalogName: NonEmptyString,
  comment: OptionalText,
});
export const DatabricksSchemaList = Schema.Struct({ schemas: Schema.Array(DatabricksSchemaEntry) });
