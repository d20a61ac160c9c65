/**
 * Records of what each SELECT of a query reads, and functions that find the table of a column. The
 * checks read these records, but never change them.
 */
import { identifierName, namePartsOf, sameName, type SqlAstNode } from "../syntax-tree.ts";
import {
  catalogFieldType,
  type CatalogTable,
  findByName,
  findPhysicalColumn,
  physicalColumnsOf,
} from "./catalog-tables.ts";
import type { SqlValueType } from "./type-names.ts";

export interface QueryScope {
  /** Absent for a set operation, whose SELECTs are in `childScopes`, and for other statements. */
  readonly select: SqlAstNode | undefined;
  readonly origin: "cte" | "derived-table" | "scalar-subquery" | "in-subquery" | undefined;
  /** The enclosing scope, if this one can read its columns too. */
  readonly outer: QueryScope | undefined;
  /** The items of FROM and JOIN, in the order of the text. */
  readonly relations: ScopeTable[];
  /** The CTEs in this scope's own WITH clause, by name in lower case. */
  readonly cteExports: Map<string, CteExport>;
  readonly childScopes: QueryScope[];
  readonly selectAliases: readonly SelectAlias[];
}

/** An item of FROM or JOIN. Its columns are in `dataset` or `cte`, or unknown if it has neither. */
export interface ScopeTable {
  readonly node: SqlAstNode;
  /** True for the name of a table or CTE, false for a subquery, an UNNEST or a function call. */
  readonly isNamed: boolean;
  readonly name: string;
  readonly db?: string | undefined;
  readonly catalog?: string | undefined;
  readonly alias?: string | undefined;
  readonly dataset?: CatalogTable | undefined;
  readonly cte?: CteExport | undefined;
  /** Neither the catalogue nor a WITH clause has a table of this name. */
  readonly isUnknown?: boolean;
  /** A system table of the warehouse. The catalogue lists only some of its columns, or none. */
  readonly isSystemTable?: boolean;
  readonly unresolvedMessage?: string | undefined;
  /**
   * A CTE that is defined outside of this scope. A CTE or subquery that reads it counts as having
   * unknown columns.
   */
  readonly isInheritedCte?: boolean;
  readonly join?: ScopeJoin | undefined;
  /** Whether an outer join can fill the columns of this relation with NULL. */
  isNullable?: boolean;
}

export interface ScopeJoin {
  readonly on: SqlAstNode | undefined;
  /** `kind` (CROSS), `side` (LEFT) and `method` (ASOF) are in upper case, or empty if absent. */
  readonly kind: string;
  readonly side: string;
  readonly method: string;
  readonly using: readonly string[];
  /**
   * The relations that the join condition can read. Those that are joined later, or outside of the
   * same parentheses, are left out.
   */
  readonly operands: ScopeTable[];
}

export interface SelectAlias {
  readonly alias: string;
  readonly aliasIdentifier: SqlAstNode;
  readonly expression: SqlAstNode;
  /** The item's index in the select list. */
  readonly position: number;
}

/** The columns that a CTE, derived table, UNNEST or table function offers to the outer query. */
export interface CteExport {
  readonly cteName: string;
  readonly exportedColumns: readonly ExportedColumn[];
  /** Whether there may be more columns than `exportedColumns` lists. */
  readonly hasSelectStar: boolean;
  readonly hasUnknownSource: boolean;
  /**
   * The SELECT that these columns come from, under the same names. Absent for a set operation, and
   * if the columns are renamed.
   */
  readonly derivedScope?: QueryScope | undefined;
}

export interface ExportedColumn {
  readonly name: string;
  readonly type: SqlValueType;
  /** The type as written in the catalogue. Absent for a column that the query computes. */
  readonly declaredType?: string | undefined;
}

/** A column as the query writes it, and the relation that its qualifier refers to. */
export interface ColumnUse {
  readonly name: string;
  readonly identifier: SqlAstNode;
  readonly qualifier?: string | undefined;
  /** The leftmost part of the dotted name. */
  readonly root: SqlAstNode;
  readonly relation?: ScopeTable | undefined;
  /** Whether the query reads a field of the column, as in `o.address.city`. */
  readonly hasPath: boolean;
}

/** The scope and all scopes below it. Each one comes before its children. */
export function flattenScopeTree(scope: QueryScope): QueryScope[] {
  return [scope, ...scope.childScopes.flatMap(flattenScopeTree)];
}

/** The scope, and the enclosing scopes whose columns it can read, from the inside out. */
export function scopeChainOf(scope: QueryScope | undefined): QueryScope[] {
  return scope ? [scope, ...scopeChainOf(scope.outer)] : [];
}

export const qualifiedTableName = ({ catalog, db, name }: ScopeTable) =>
  [catalog, db, name].filter(Boolean).join(".");

export function joinsOf(scope: QueryScope) {
  return scope.relations.filter(
    (relation): relation is ScopeTable & { readonly join: ScopeJoin } => !!relation.join,
  );
}

export const isNaturalJoin = ({ kind, method }: ScopeJoin) =>
  kind === "NATURAL" || method === "NATURAL";

export const isInnerJoin = ({ kind, side }: ScopeJoin) =>
  kind === "INNER" || (side === "" && (kind === "" || kind === "NATURAL"));

export const hasKnownColumns = ({ dataset, cte, isSystemTable }: ScopeTable) =>
  cte ? !cte.hasSelectStar && !cte.hasUnknownSource : dataset !== undefined && !isSystemTable;

export function readsUnknownTable({ relations, childScopes, select }: QueryScope): boolean {
  if (select === undefined) return childScopes.some(readsUnknownTable);
  return relations.some(
    ({ isUnknown, isInheritedCte, cte }) => isUnknown || isInheritedCte || cte?.hasUnknownSource,
  );
}

/**
 * The relation that a qualifier refers to, such as `o` in `o.id`. Searches this scope first, then
 * the enclosing ones.
 */
export function resolveColumnPrefix(prefix: string | undefined, scope: QueryScope) {
  const relations = scopeChainOf(scope).flatMap((around) => around.relations);
  return (
    relations.find(({ alias, name }) => sameName(alias ?? name, prefix)) ??
    relations.find(({ name }) => sameName(name, prefix))
  );
}

/** Undefined if the node is not a column, and for `t.*`. */
export function columnUseOf(node: SqlAstNode, scope: QueryScope): ColumnUse | undefined {
  if (node.class !== "Column" || identifierName(node.args.this) === undefined) return undefined;
  const parts = namePartsOf(node);
  const names = parts.map((part) => identifierName(part)!);
  const last = parts.length - 1;
  const use = (at: number, relation?: ScopeTable): ColumnUse => ({
    name: names[at]!,
    identifier: parts[at]!,
    qualifier: names[at - 1],
    root: parts[0]!,
    relation,
    hasPath: at < last,
  });

  const inSchema = scope.relations.find(
    ({ db, name }) => sameName(db, names[last - 2]) && sameName(name, names[last - 1]),
  );
  if (inSchema) return use(last, inSchema);
  for (let at = 1; at <= last; at++) {
    const relation = resolveColumnPrefix(names[at - 1], scope);
    if (relation) return use(at, relation);
  }
  return use(last);
}

/** The relations that have a column, dimension or measure of this name. */
export function unqualifiedColumnCandidates(
  name: string,
  relations: readonly ScopeTable[],
  physicalOnly = false,
): ScopeTable[] {
  const candidates = relations.filter(({ cte, dataset }) =>
    cte
      ? !cte.hasSelectStar && findByName(cte.exportedColumns, name)
      : dataset && catalogFieldType(dataset.entry, name),
  );
  if (!physicalOnly) return candidates;
  const physical = candidates.filter(
    ({ dataset }) =>
      !dataset ||
      physicalColumnsOf(dataset.entry).length === 0 ||
      findPhysicalColumn(dataset.entry, name),
  );
  return physical.length > 0 || !relations.every(hasKnownColumns) ? physical : candidates;
}
