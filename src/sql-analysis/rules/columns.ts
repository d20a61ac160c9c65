/** Checks that the columns in select lists and join conditions exist in the query's tables. */
import { Severity } from "../diagnostics.ts";
import { onlyOne } from "../only-one.ts";
import {
  catalogFieldType,
  type CatalogTable,
  findByName,
  findPhysicalColumn,
} from "../scopes/catalog-tables.ts";
import { declaredTypeIn } from "../scopes/column-types.ts";
import { collectColumns, hasLateralAliases } from "../scopes/read-columns.ts";
import {
  type ColumnUse,
  columnUseOf,
  type CteExport,
  hasKnownColumns,
  isNaturalJoin,
  joinsOf,
  type QueryScope,
  resolveColumnPrefix,
  scopeChainOf,
  type ScopeTable,
  unqualifiedColumnCandidates,
} from "../scopes/scope.ts";
import { mayHaveFields } from "../scopes/type-names.ts";
import { children, columnLabel, sameName } from "../syntax-tree.ts";
import { rangeOf, type RuleContext } from "./context.ts";
import { applySemanticFieldRules, physicalColumnMisuse, type Problem } from "./semantic-fields.ts";

/** Columns that engines add to tables, such as row ids. The catalogue does not list them. */
const HIDDEN_COLUMNS: Readonly<Record<string, RegExp>> = {
  bigquery:
    /^_(PARTITIONTIME|PARTITIONDATE|TABLE_SUFFIX|FILE_NAME|CHANGE_(TYPE|TIMESTAMP|SEQUENCE_NUMBER))$/i,
  databricks: /^_(metadata|change_type|commit_version|commit_timestamp)$/i,
  duckdb: /^(rowid|filename|file_row_number|file_index)$/i,
  redshift: /^\$\w+$/,
  snowflake: /^METADATA\$\w+$/i,
  trino: /^\$\w+$/,
};

export function checkJoinConditionColumns(context: RuleContext): void {
  const { aggregateNames, dialect, options } = context;
  for (const scope of context.scopes) {
    for (const table of joinsOf(scope)) {
      const operands = table.join.operands.filter((one) => one === table || !isFilterOnly(one));
      // In `a, b JOIN c ON …`, the columns of b and c take precedence over those of a.
      const nearest = operands.slice(Math.max(operands.findLastIndex(followsComma), 0));
      for (const { expression } of collectColumns(table.join.on, aggregateNames)) {
        const use = columnUseOf(expression, scope)!;
        const isNear = unqualifiedColumnCandidates(use.name, nearest).length > 0;
        const relations = isNear ? nearest : operands;
        const place = { scope, relations, usableAliases: Infinity, isJoinCondition: true };
        checkColumn(context, use, place, (dataset) => {
          if (!catalogFieldType(dataset.entry, use.name)) return unknownColumn(use);
          const isPhysical = options.physicalColumnsOnly && !options.skipSemanticValidation;
          return isPhysical ? physicalColumnMisuse(dataset, use.name, dialect) : undefined;
        });
      }
    }
  }
}

export function checkSelectColumns(context: RuleContext): void {
  for (const scope of context.scopes) {
    const relations = scope.relations.filter((relation) => !isFilterOnly(relation));
    for (const [position, item] of children(scope.select).entries()) {
      const place = { scope, relations, usableAliases: position, isJoinCondition: false };
      for (const { expression, aggregator } of collectColumns(item, context.aggregateNames)) {
        const use = columnUseOf(expression, scope)!;
        checkColumn(context, use, place, (dataset) =>
          applySemanticFieldRules(context, dataset, use, aggregator),
        );
      }
    }
  }
}

interface Place {
  readonly scope: QueryScope;
  /** The relations whose columns can be read at this place. */
  readonly relations: readonly ScopeTable[];
  /** How many select items come before this place. Some dialects allow their aliases here. */
  readonly usableAliases: number;
  readonly isJoinCondition: boolean;
}

/**
 * Reports a column that does not exist. `findProblem` is called for a name that is no physical
 * column of its dataset, and returns the problem, if there is one.
 */
function checkColumn(
  context: RuleContext,
  use: ColumnUse,
  place: Place,
  findProblem: (dataset: CatalogTable) => Problem | undefined,
): void {
  const report = ({ severity, message }: Problem, at = use.identifier) =>
    context.report(severity, rangeOf(context, at, columnLabel(use)), message);
  const { physicalColumnsOnly } = context.options;
  const isBare = use.qualifier === undefined;

  const candidates = isBare
    ? unqualifiedColumnCandidates(use.name, place.relations, physicalColumnsOnly)
    : [];
  if (candidates.length > 1) {
    if (!isSharedByJoin(use.name, place.scope))
      report(error(`Column name ${use.name} is ambiguous`));
    return;
  }

  const relation = isBare ? (candidates[0] ?? onlyOne(place.relations)) : use.relation;
  if (relation && hasColumn(relation, use.name)) return;
  if (mayExist(use, place, context.dialect)) return;
  if (relation?.cte) report(notExported(relation.cte, use.name));
  else if (relation?.dataset) {
    const problem = findProblem(relation.dataset);
    if (problem) report(problem);
  } else if (!isBare && place.isJoinCondition) {
    report(error(`Unknown table alias: '${use.qualifier}'`), use.root);
  } else {
    // For an unknown `o.city`, the finding marks `o` or, if there is a column `o`, `city`.
    const root = String(use.root.args.this);
    const isColumn = unqualifiedColumnCandidates(root, place.relations).length > 0;
    report(unknownColumn(use), isColumn ? use.identifier : use.root);
  }
}

function hasColumn({ cte, dataset }: ScopeTable, name: string): boolean {
  const found = cte
    ? findByName(cte.exportedColumns, name)
    : dataset && findPhysicalColumn(dataset.entry, name);
  return found !== undefined;
}

/** Whether a column may exist although it was not found. In that case nothing is reported. */
function mayExist(use: ColumnUse, place: Place, dialect: string | undefined): boolean {
  const { scope, usableAliases } = place;
  const chain = scopeChainOf(scope);
  const root = String(use.root.args.this);
  const hidden = HIDDEN_COLUMNS[dialect ?? ""];
  if (hidden?.test(use.name) || (!use.relation && hidden?.test(root))) return true;
  const isPath = chain.some(({ relations }) =>
    onlyOne(relations.filter((one) => hasColumnWithFields(one, root))),
  );
  // In `FROM items i`, the table is only called `i`, so `items` can be the name of a column.
  const namesRelation = sameName(use.relation?.alias ?? use.relation?.name, use.qualifier);
  if (use.qualifier !== undefined && isPath && !namesRelation) return true;
  if (use.relation) return !hasKnownColumns(use.relation);

  if (chain.some(({ relations }) => !relations.every(hasKnownColumns))) return true;
  const isAlias = chain.some((around) =>
    around.selectAliases.some(
      ({ alias, position }) =>
        sameName(alias, root) && (around !== scope || position < usableAliases),
    ),
  );
  if (isAlias && hasLateralAliases(dialect)) return true;
  if (use.qualifier !== undefined) {
    // `sales.carts` can mean a whole row of the table `sales.carts`.
    return chain.some(({ relations }) =>
      relations.some(({ db, name }) => sameName(db, use.qualifier) && sameName(name, use.name)),
    );
  }
  return (
    // The name of a table alone can mean a whole row of it.
    resolveColumnPrefix(root, scope) !== undefined ||
    chain.slice(1).some(({ relations }) => unqualifiedColumnCandidates(root, relations).length > 0)
  );
}

function hasColumnWithFields(relation: ScopeTable, name: string): boolean {
  const [found] = unqualifiedColumnCandidates(name, [relation]);
  return found !== undefined && mayHaveFields(declaredTypeIn(relation, name));
}

/**
 * Whether the relation is the right side of a SEMI or ANTI join, which only filters rows. The query
 * cannot select its columns.
 */
const isFilterOnly = ({ join }: ScopeTable) => join?.kind === "SEMI" || join?.kind === "ANTI";

const followsComma = ({ join }: ScopeTable) =>
  join !== undefined &&
  !join.on &&
  !join.kind &&
  !join.side &&
  !join.method &&
  join.using.length === 0;

function isSharedByJoin(name: string, scope: QueryScope): boolean {
  return joinsOf(scope).some(
    ({ join }) => isNaturalJoin(join) || join.using.some((used) => sameName(used, name)),
  );
}

function notExported({ cteName, exportedColumns }: CteExport, column: string): Problem {
  const names = exportedColumns.map(({ name }) => name).join(", ") || "none";
  return error(
    `Column '${column}' is not exported by CTE '${cteName}'. Available columns: ${names}`,
  );
}

const unknownColumn = (use: ColumnUse) => error(`Unknown column: '${columnLabel(use)}'`);

const error = (message: string): Problem => ({ severity: Severity.Error, message });
