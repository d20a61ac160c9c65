/** A relation of a query that is traced to a documented dataset, and the dimensions that show through. */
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
  /** By the id of a measure. Their field ids are columns of the dataset. */
  readonly filteredAggregates?: ReadonlyMap<string, FilteredAggregate> | undefined;
}

/** Looks only at what the derivation reads. */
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
  /** The name under which the query qualifies its columns. */
  readonly alias: string;
  /** Of the layers between the query and the dataset. */
  readonly projectionLineage?: ProjectionLineage | undefined;
  /** In a layer that it shares with other tables: the visible names that are its own. */
  readonly injectableColumns?: ReadonlySet<string> | undefined;
}

/** Visible names are in lower case. */
export interface ProjectionLineage {
  /** From a visible name to the dataset's column. */
  readonly explicitColumns: ReadonlyMap<string, string>;
  /** Present when `alias.*` hands the columns on: those that it leaves out. */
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

/** The column of the dataset that the query reads under this name. */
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

/** The columns of the dataset behind `injectableColumns`, in lower case. */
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

/** Only a dimension that is one column as it stands can be traced. */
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
