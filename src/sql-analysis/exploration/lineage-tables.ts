/**
 * Records of the tables and subqueries that were traced to documented datasets, and functions that
 * find the dimensions which are visible through them.
 */
import { Schema } from "effect";
import { DatasetCatalogEntry as CloudEntry } from "../../agent-rpc/records/dataset-catalog.ts";
import { FilteredAggregate } from "../../agent-rpc/records/exploration-model.ts";
import { sha256Hex } from "../../base/hashing.ts";
import type {
  DatasetCatalogEntry,
  DatasetDimension,
  DatasetMeasure,
} from "../../sql/dataset-catalog.ts";
import { onlyOne } from "../only-one.ts";
import {
  aliasOf,
  columnReferenceOf,
  type MaybeNode,
  sameName,
  type SqlAstNode,
  tableNodeName,
} from "../syntax-tree.ts";

export interface ExplorationCatalogSnapshot {
  readonly documentationSnapshotId: string;
  readonly dataset: DatasetCatalogEntry;
  /**
   * The documented aggregates that have a filter, by the id of their measure. The field ids in an
   * aggregate are names of columns of the dataset.
   */
  readonly filteredAggregates?: ReadonlyMap<string, FilteredAggregate> | undefined;
}

/** Checks only the fields that an exploration uses. */
export const isValidSnapshot = Schema.is(
  Schema.Struct({
    documentationSnapshotId: Schema.NonEmptyString,
    dataset: CloudEntry.pick("id", "name", "dimensions", "measures", "joins"),
    filteredAggregates: Schema.optional(
      Schema.ReadonlyMapFromSelf({ key: Schema.String, value: FilteredAggregate }),
    ),
  }),
);

export interface LineageTable {
  readonly snapshot: ExplorationCatalogSnapshot;
  /** The name that qualifies the table's columns in the query, such as `o` in `o.id`. */
  readonly alias: string;
  /** How the CTEs and subqueries between the query and the dataset rename or hide its columns. */
  readonly projectionLineage?: ProjectionLineage | undefined;
  /** Set if a CTE joins this table with others: the CTE's columns that come from this table. */
  readonly injectableColumns?: ReadonlySet<string> | undefined;
}

/**
 * Which columns of a dataset a query can see through a CTE or subquery, and under which names. The
 * visible names are in lower case.
 */
export interface ProjectionLineage {
  /** Maps visible names to columns of the dataset. */
  readonly explicitColumns: ReadonlyMap<string, string>;
  /** The columns that `alias.* EXCEPT (…)` leaves out. Absent if there is no `alias.*`. */
  readonly passthroughExcludedColumns?: ReadonlySet<string> | undefined;
}

export interface ResolvedDimension {
  readonly table: LineageTable;
  readonly dimension: DatasetDimension;
}

export function bindTable(
  node: MaybeNode,
  snapshots: readonly ExplorationCatalogSnapshot[],
): LineageTable | undefined {
  if (node?.class !== "Table") return undefined;
  const snapshot = findSnapshotByTableName(tableNodeName(node), snapshots);
  return snapshot && { snapshot, alias: visibleNameOf(node) };
}

export const visibleNameOf = (table: SqlAstNode) =>
  aliasOf(table) ?? lastSegment(tableNodeName(table));

/** The dataset's column that the query sees under this name. */
export function visibleColumn(table: LineageTable, name: string): string | undefined {
  const { injectableColumns, projectionLineage: lineage } = table;
  const key = name.toLowerCase();
  if (injectableColumns?.has(key) === false) return undefined;
  if (lineage === undefined) return name;
  const passesThrough = lineage.passthroughExcludedColumns?.has(key) === false;
  return lineage.explicitColumns.get(key) ?? (passesThrough ? name : undefined);
}

export function resolveColumnDimension(
  node: MaybeNode,
  tables: readonly LineageTable[],
): ResolvedDimension | undefined {
  const reference = columnReferenceOf(node);
  if (reference === undefined) return undefined;
  const { name, qualifier } = reference;
  const isMeant = ({ alias, snapshot: { dataset } }: LineageTable) =>
    qualifier === undefined ||
    [alias, dataset.name, lastSegment(dataset.name)].some((known) => sameName(known, qualifier));
  return onlyOne(
    tables.filter(isMeant).flatMap((table) => {
      const column = visibleColumn(table, name);
      return dimensionsOf(table).filter(({ dimension }) =>
        sameName(plainColumnOf(dimension), column),
      );
    }),
  );
}

export function visibleDimensionsOf(table: LineageTable): ResolvedDimension[] {
  const own = injectedColumnsOf(table);
  return dimensionsOf(table).filter(({ dimension }) => {
    const column = plainColumnOf(dimension);
    if (column === undefined) return false;
    return own ? own.has(column.toLowerCase()) : visibleColumn(table, column) !== undefined;
  });
}

/** The dataset's columns to which the names in `injectableColumns` refer, in lower case. */
export function injectedColumnsOf({ injectableColumns, projectionLineage }: LineageTable) {
  const columnOf = (name: string) => projectionLineage?.explicitColumns.get(name) ?? name;
  return (
    injectableColumns && new Set([...injectableColumns].map((name) => columnOf(name).toLowerCase()))
  );
}

export function dimensionsOf(table: LineageTable): ResolvedDimension[] {
  const { dimensions } = table.snapshot.dataset;
  return Object.values(dimensions ?? {}).map((dimension) => ({ table, dimension }));
}

/** The column of a dimension that is just one column. Computed dimensions cannot be traced. */
export function plainColumnOf({ subQuery, sql, name }: DatasetDimension): string | undefined {
  if (subQuery) return undefined;
  return /^(?:\$\{TABLE\}\.)?([a-z_][\w$]*)$/i.exec((sql ?? name).trim())?.[1];
}

export const catalogDimensionFieldId = ({ table, dimension }: ResolvedDimension) =>
  `dimension:${stableIdOf(table, dimension)}`;

export const catalogMeasureFieldId = (table: LineageTable, measure: DatasetMeasure) =>
  `measure:${stableIdOf(table, measure)}`;

function stableIdOf({ snapshot }: LineageTable, { id, name }: DatasetDimension | DatasetMeasure) {
  return id ?? sha256Hex(`${snapshot.dataset.id}\0${name.toLowerCase()}`).slice(0, 32);
}

function findSnapshotByTableName(
  written: string,
  snapshots: readonly ExplorationCatalogSnapshot[],
) {
  const table = written.toLowerCase();
  const only = (fits: (name: string) => boolean) =>
    onlyOne(snapshots.filter(({ dataset }) => fits(dataset.name.toLowerCase())));
  return (
    only((name) => name === table) ??
    only((name) => name.includes(".") && table.endsWith(`.${name}`)) ??
    only((name) => lastSegment(name) === table)
  );
}

const lastSegment = (name: string) => name.slice(name.lastIndexOf(".") + 1);
