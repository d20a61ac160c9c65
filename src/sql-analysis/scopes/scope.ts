/** What one SELECT reads, and to which of it a column belongs. Checks only read these records. */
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
  /** Missing for a set operation, whose SELECTs are its children, and for what is no query. */
  readonly select: SqlAstNode | undefined;
  readonly origin: "cte" | "derived-table" | "scalar-subquery" | "in-subquery" | undefined;
  /** The scope whose columns this one may read as well. */
  readonly outer: QueryScope | undefined;
  /** The items of FROM and JOIN, in the order of the text. */
  readonly relations: ScopeTable[];
  /** The CTEs that are defined here, by their name in lower case. */
  readonly cteExports: Map<string, CteExport>;
  readonly childScopes: QueryScope[];
  readonly selectAliases: readonly SelectAlias[];
}

/** Has its columns from `dataset` or from `cte`. With neither, nothing is known of them. */
export interface ScopeTable {
  readonly node: SqlAstNode;
  /** Whether it is written as the name of a table or a CTE. */
  readonly isNamed: boolean;
  readonly name: string;
  readonly db?: string | undefined;
  readonly catalog?: string | undefined;
  readonly alias?: string | undefined;
  readonly dataset?: CatalogTable | undefined;
  readonly cte?: CteExport | undefined;
  /** A name that neither the catalogue nor a WITH has. */
  readonly isUnknown?: boolean;
  /** A table of the warehouse itself, of whose columns the catalogue lists some at most. */
  readonly isSystemTable?: boolean;
  readonly unresolvedMessage?: string | undefined;
  /** A CTE of a scope further out. What is built on one does not vouch for its columns. */
  readonly isInheritedCte?: boolean;
  readonly join?: ScopeJoin | undefined;
  /** An outer join may fill its columns with NULL. */
  isNullable?: boolean;
}

export interface ScopeJoin {
  readonly on: SqlAstNode | undefined;
  /** In upper case, and empty for none. */
  readonly kind: string;
  readonly side: string;
  readonly method: string;
  readonly using: readonly string[];
  /** What its condition can read: its two sides, without what is joined later or outside its parentheses. */
  readonly operands: ScopeTable[];
}

export interface SelectAlias {
  readonly alias: string;
  readonly aliasIdentifier: SqlAstNode;
  readonly expression: SqlAstNode;
  /** In the select list, from 0. */
  readonly position: number;
}

/** What a CTE, a derived table, an UNNEST or a table function offers. */
export interface CteExport {
  readonly cteName: string;
  readonly exportedColumns: readonly ExportedColumn[];
  /** There may be columns beside those listed. */
  readonly hasSelectStar: boolean;
  readonly hasUnknownSource: boolean;
  /** The one SELECT whose output this is, under the same names. */
  readonly derivedScope?: QueryScope | undefined;
}

export interface ExportedColumn {
  readonly name: string;
  readonly type: SqlValueType;
  /** As the catalogue has it, for a column that is handed on unchanged. */
  readonly declaredType?: string | undefined;
}

/** A column as written, and the relation that its qualifier names. */
export interface ColumnUse {
  readonly name: string;
  readonly identifier: SqlAstNode;
  readonly qualifier?: string | undefined;
  /** The leftmost part of the dotted name. */
  readonly root: SqlAstNode;
  readonly relation?: ScopeTable | undefined;
  /** A field of the column is meant, as in `o.address.city`. */
  readonly hasPath: boolean;
}

/** The scope and all below it, each before its children. */
export function flattenScopeTree(scope: QueryScope): QueryScope[] {
  return [scope, ...scope.childScopes.flatMap(flattenScopeTree)];
}

/** The scope and those whose columns it may read, from the inside out. */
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

/** The relation that a qualifier names, here or further out. */
export function resolveColumnPrefix(prefix: string | undefined, scope: QueryScope) {
  const relations = scopeChainOf(scope).flatMap((around) => around.relations);
  return (
    relations.find(({ alias, name }) => sameName(alias ?? name, prefix)) ??
    relations.find(({ name }) => sameName(name, prefix))
  );
}

/** Nothing for another node, and for `t.*`. */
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

/** The relations that have a field of this name. */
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
