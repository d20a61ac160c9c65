/**
 * Works out which columns of a table are visible through a CTE or derived table that reads it.
 * Through `SELECT id, city AS place FROM customers`, these are the columns `id` and `place`.
 */
import { children, type SqlAstNode } from "../syntax-tree.ts";
import {
  dimensionsOf,
  injectedColumnsOf,
  type LineageTable,
  plainColumnOf,
  type ProjectionLineage,
  visibleColumn,
} from "./lineage-tables.ts";
import {
  exceptedColumnsOf,
  isQualifiedStar,
  projectionNameOf,
  qualifiedReferencesOf,
  transparentColumnOf,
} from "./projections.ts";

/**
 * Returns the table `base` as `reader` sees it: through `select`, under the name `alias`. Undefined
 * if `reader` uses a column that `select` does not return. With `requireAll`, also undefined if a
 * select item is not a column of `base`.
 */
export function layerOver(
  base: LineageTable,
  layer: {
    readonly select: SqlAstNode;
    readonly alias: string;
    readonly reader: SqlAstNode;
    readonly requireAll?: boolean;
  },
): LineageTable | undefined {
  const { select, alias, reader, requireAll = false } = layer;
  const own = projectionLineageOf(select, base.alias, requireAll);
  const lineage = own && requireAll ? composeProjectionLineage(own, base) : own;
  const table = lineage && { ...applyProjectionLineage(base, lineage), alias };
  return table && showsAllThatIsRead(table, reader) ? table : undefined;
}

export function showsAllThatIsRead(table: LineageTable, reader: SqlAstNode): boolean {
  return qualifiedReferencesOf(reader, table.alias).every((name) => visibleColumn(table, name));
}

function projectionLineageOf(
  select: SqlAstNode,
  alias: string,
  requireAll: boolean,
): ProjectionLineage | undefined {
  const explicitColumns = new Map<string, string>();
  let passthroughExcludedColumns: ReadonlySet<string> | undefined;
  for (const item of children(select)) {
    if (isQualifiedStar(item, alias)) {
      if (passthroughExcludedColumns) return undefined;
      passthroughExcludedColumns = exceptedColumnsOf(item);
      if (!passthroughExcludedColumns) return undefined;
      continue;
    }
    const named = projectionNameOf(item);
    const column = named && transparentColumnOf(named.value, alias)?.toLowerCase();
    if (named && column !== undefined) {
      const output = named.outputName.toLowerCase();
      if (explicitColumns.has(output)) return undefined;
      if (requireAll && hasValue(explicitColumns, column)) return undefined;
      explicitColumns.set(output, column);
    } else if (requireAll) return undefined;
  }
  return { explicitColumns, passthroughExcludedColumns };
}

/**
 * Translates the column names of a layer into columns of the dataset, through all layers below it.
 * Undefined if a name or a column occurs twice.
 */
function composeProjectionLineage(
  { explicitColumns: own, passthroughExcludedColumns: excluded }: ProjectionLineage,
  base: LineageTable,
): ProjectionLineage | undefined {
  const passedThrough = excluded ? (base.projectionLineage?.explicitColumns ?? []) : [];
  const explicitColumns = new Map<string, string>();
  const add = (name: string, column: string | undefined) =>
    column !== undefined &&
    !explicitColumns.has(name) &&
    !hasValue(explicitColumns, column) &&
    explicitColumns.set(name, column);

  for (const [output, column] of own) {
    const showsTwice = excluded?.has(column) === false && output !== column;
    if (showsTwice || !add(output, visibleColumn(base, column))) return undefined;
  }
  for (const [name, column] of passedThrough) if (!add(name, column)) return undefined;
  if (!excluded) return { explicitColumns };

  const hidden = dimensionsOf(base)
    .flatMap(({ dimension }) => plainColumnOf(dimension)?.toLowerCase() ?? [])
    .filter((column) => visibleColumn(base, column)?.toLowerCase() !== column);
  return { explicitColumns, passthroughExcludedColumns: new Set([...excluded, ...hidden]) };
}

function applyProjectionLineage(base: LineageTable, lineage: ProjectionLineage): LineageTable {
  const own = injectedColumnsOf(base);
  if (own === undefined) return { ...base, projectionLineage: lineage };
  const named = [...lineage.explicitColumns]
    .filter(([, column]) => own.has(column.toLowerCase()))
    .map(([output]) => output);
  const passedThrough = [...(base.injectableColumns ?? [])].filter(
    (name) => lineage.passthroughExcludedColumns?.has(name) === false,
  );
  return {
    ...base,
    projectionLineage: lineage,
    injectableColumns: new Set([...named, ...passedThrough]),
  };
}

const hasValue = (map: ReadonlyMap<string, string>, value: string) =>
  [...map.values()].includes(value);
