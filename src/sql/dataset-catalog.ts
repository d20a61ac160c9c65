/**
 * The documented datasets that a query may read, as the SQL analysis needs them. Entries decoded
 * from the cloud have these types too, but no descriptions and formats.
 */

/** The keys are table names as the catalog spells them. If several match, their order decides. */
export type DatasetCatalog = ReadonlyMap<string, DatasetCatalogEntry>;

export interface DatasetCatalogEntry {
  readonly id: string;
  readonly name: string;
  /** "system" for a view of the warehouse itself. */
  readonly databaseId: string;
  readonly description?: string | undefined;
  readonly columnSchema: readonly DatasetColumn[];
  readonly dimensions?: Readonly<Record<string, DatasetDimension>> | undefined;
  readonly measures?: Readonly<Record<string, DatasetMeasure>> | undefined;
  readonly joins?: Readonly<Record<string, DatasetJoin>> | undefined;
  readonly missing?: boolean | undefined;
  readonly deprecated?: boolean | undefined;
  readonly access?: "public" | "hidden" | undefined;
  readonly tableMetadata?: { readonly rowCount?: number | undefined } | null | undefined;
  readonly documentationSourceId?: string | undefined;
}

export interface DatasetColumn {
  readonly name: string;
  readonly type: string;
  readonly description?: string | undefined;
  readonly statistics?: DatasetColumnStatistics | undefined;
}

export interface DatasetColumnStatistics {
  readonly distinctValues?: number | undefined;
  readonly nullPercentage?: number | undefined;
  readonly enumValues?: readonly string[] | undefined;
  readonly lastUpdated?: string | undefined;
}

interface Documented {
  readonly id?: string | undefined;
  readonly description?: string | undefined;
  readonly format?: string | undefined;
}

export interface DatasetDimension extends Documented {
  readonly name: string;
  readonly type: string;
  readonly sql?: string | null | undefined;
  readonly primaryKey?: boolean | null | undefined;
  readonly subQuery?: boolean | null | undefined;
  readonly canSegment?: boolean | null | undefined;
}

export interface DatasetMeasure extends Documented {
  readonly name: string;
  readonly type: string;
  readonly sql: string;
}

export type DatasetJoin = FieldJoin | PredicateJoin;

interface Join extends Documented {
  readonly relationship: string;
  readonly foreignDatasetId?: string | undefined;
  readonly joinIntent?: "restrictive" | "enrichment" | null | undefined;
  readonly preserveBasePopulation?: boolean | null | undefined;
  readonly temporalField?: string | null | undefined;
  readonly temporalOperator?: "<" | "<=" | ">" | ">=" | null | undefined;
}

/** Joins one column to another. */
interface FieldJoin extends Join {
  readonly conditionType: "field";
  readonly localField: string;
  readonly foreignField: string;
  readonly onSql?: null | undefined;
}

/** Joins on any SQL condition. */
interface PredicateJoin extends Join {
  readonly conditionType: "predicate";
  readonly localField?: null | undefined;
  readonly foreignField?: null | undefined;
  readonly onSql: string;
}
