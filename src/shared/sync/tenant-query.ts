/**
 * Defines named queries that can only read rows of the caller's organisation. Every table that a
 * query reads is filtered by `organizationId`, also in related rows and existence tests, whatever
 * the author of the query wrote. The share filters keep only rows that the user may read or edit.
 */
import {
  type AST,
  type Condition,
  createBuilder,
  defineQuery,
  type Query,
  type ReadonlyJSONValue,
} from "@rocicorp/zero";
import { asQueryInternals } from "@rocicorp/zero/bindings";
import { Schema } from "effect";
import type { z } from "zod";
import { type SyncedSchema, syncedSchema } from "./synced-schema.ts";

export interface QueryContext {
  readonly userId: string;
  readonly orgId: string;
  /** The user's permissions in the organisation. The desktop passes none. */
  readonly permissions: readonly string[];
}

export class ZeroQueriesError extends Schema.TaggedError<ZeroQueriesError>()("ZeroQueriesError", {
  message: Schema.String,
  cause: Schema.optional(Schema.Defect),
}) {}

export const syncedQueryBuilder = createBuilder(syncedSchema);

/** The tables whose rows belong to an organisation. */
export const tenantTables: ReadonlySet<string> = new Set(
  Object.values(syncedSchema.tables)
    .filter(({ columns }) => "organizationId" in columns)
    .map(({ name }) => name),
);

export function defineTenantQuery<
  Input extends ReadonlyJSONValue | undefined,
  Output extends ReadonlyJSONValue | undefined,
  Table extends keyof SyncedSchema["tables"],
  Row,
>(
  args: z.ZodType<Output, Input>,
  build: (options: { args: Output; ctx: QueryContext }) => Query<Table, SyncedSchema, Row>,
) {
  return defineQuery(args, (options: { args: Output; ctx: QueryContext }) => {
    const { orgId } = options.ctx;
    const { ast, format } = readTenantTree(build(options));
    const table = syncedQueryBuilder[ast.table as Table] as unknown as AnyQuery;
    const query = rebuild(table, withOrgFilter(ast, orgId), format, false) as unknown;
    assertTenantQueryOrgFilter(query as Query<Table, SyncedSchema, Row>, orgId);
    return query as Query<Table, SyncedSchema, Row>;
  });
}

/** Throws `ZeroQueriesError` when the query could read a row of another organisation. */
export function assertTenantQueryOrgFilter(query: object, orgId: string): void {
  const { ast } = readTenantTree(query);
  const unfiltered = tableReads(ast).find(
    ({ table, where }) => tenantTables.has(table) && !hasOrgFilter(where, orgId),
  );
  if (unfiltered) {
    throw new ZeroQueriesError({
      message: `defineTenantQuery: tenant-table read "${unfiltered.table}" missing org filter after AST projection`,
    });
  }
}

interface Sharer {
  readonly orgId: string;
  readonly userId: string;
}

/** Keeps only the chats that the user may read. */
export function shareScopeReadFilter<Row>(
  query: Query<"agents", SyncedSchema, Row>,
  { orgId, userId }: Sharer,
) {
  return query.where("organizationId", orgId).where(({ cmp, exists, or }) =>
    or(
      cmp("userId", userId),
      cmp("shareScope", "organization"),
      cmp("shareScope", "IS", null),
      exists("userAccess", (access) =>
        access.where("organizationId", orgId).where("userId", userId),
      ),
    ),
  );
}

/** Keeps only the reports that the user may edit. */
export function shareScopeEditFilter<Row>(
  query: Query<"reports", SyncedSchema, Row>,
  { orgId, userId }: Sharer,
) {
  return query.where(({ and, cmp, exists, or }) =>
    or(
      cmp("createdBy", userId),
      and(
        or(cmp("shareScope", "organization"), cmp("shareScope", "IS", null)),
        cmp("orgAccess", "edit"),
      ),
      exists("userAccess", (access) =>
        access.where("organizationId", orgId).where("userId", userId).where("access", "edit"),
      ),
    ),
  );
}

/** Returns an ILIKE pattern for texts that contain the term, or null if the term is blank. */
export function likeContainsPattern(term: string | null | undefined): string | null {
  const trimmed = term?.trim();
  return trimmed ? `%${escapeLikePattern(trimmed)}%` : null;
}

/**
 * Escapes a text for a LIKE pattern. The sync client's own function does not escape backslashes.
 */
export function escapeLikePattern(text: string): string {
  return text.replace(/[\\%_]/g, "\\$&");
}

function readTenantTree(query: object): { readonly ast: AST; readonly format: Format } {
  const { ast, format } = readTree(query);
  if (!tenantTables.has(ast.table)) {
    throw new ZeroQueriesError({
      message: `defineTenantQuery: top-level table "${ast.table}" is not classified as a tenant table`,
    });
  }
  return { ast, format };
}

function readTree(query: object) {
  try {
    const { ast, format } = asQueryInternals(query as Query<"agents", SyncedSchema>);
    if (typeof ast.table === "string") {
      return { ast, format };
    }
  } catch {
    // The error below is thrown in this case, too.
  }
  throw new ZeroQueriesError({
    message: "defineTenantQuery: the query's syntax-tree accessor is no longer available",
  });
}

/** Returns a new tree. The old one must not be changed, because the sync client reuses it. */
function withOrgFilter(node: AST, orgId: string): AST {
  const inside = (condition: Condition): Condition => {
    if (condition.type === "simple") {
      return condition;
    }
    if (condition.type !== "correlatedSubquery") {
      return { ...condition, conditions: condition.conditions.map(inside) };
    }
    const { related } = condition;
    return {
      ...condition,
      related: { ...related, subquery: withOrgFilter(related.subquery, orgId) },
    };
  };
  const where = node.where && inside(node.where);
  return {
    ...node,
    where: tenantTables.has(node.table) ? addOrgFilter(where, orgId) : where,
    related: node.related?.map((rows) => ({
      ...rows,
      subquery: withOrgFilter(rows.subquery, orgId),
    })),
  };
}

function addOrgFilter(where: Condition | undefined, orgId: string): Condition {
  if (where && hasOrgFilter(where, orgId)) {
    return where;
  }
  const filter: Condition = {
    type: "simple",
    op: "=",
    left: { type: "column", name: "organizationId" },
    right: { type: "literal", value: orgId },
  };
  return where ? { type: "and", conditions: [where, filter] } : filter;
}

/** A filter inside an "or" does not count, because rows can match another part of the "or". */
function hasOrgFilter(where: Condition | undefined, orgId: string): boolean {
  switch (where?.type) {
    case "simple":
      return (
        where.op === "=" &&
        where.left.type === "column" &&
        where.left.name === "organizationId" &&
        where.right.type === "literal" &&
        where.right.value === orgId
      );
    case "and":
      return where.conditions.some((condition) => hasOrgFilter(condition, orgId));
    default:
      return false;
  }
}

/** Returns every read of a table in the tree, each with the condition on its rows. */
function tableReads(node: AST): readonly AST[] {
  const inside = (condition: Condition): readonly AST[] => {
    switch (condition.type) {
      case "simple":
        return [];
      case "correlatedSubquery":
        return tableReads(condition.related.subquery);
      default:
        return condition.conditions.flatMap(inside);
    }
  };
  return [
    node,
    ...(node.related ?? []).flatMap(({ subquery }) => tableReads(subquery)),
    ...(node.where ? inside(node.where) : []),
  ];
}

/** Whether a result is one row or a list, and the same for each relationship in it. */
interface Format {
  readonly singular: boolean;
  readonly relationships: Readonly<Record<string, Format>>;
}

/** The builder's methods without the types of the tables. */
interface AnyQuery {
  where(condition: () => Condition): AnyQuery;
  related(name: string, refine: (rows: AnyQuery) => AnyQuery): AnyQuery;
  orderBy(column: string, direction: "asc" | "desc"): AnyQuery;
  start(row: object, options: { inclusive: boolean }): AnyQuery;
  limit(count: number): AnyQuery;
  one(): AnyQuery;
}

const relationships: Record<
  string,
  Record<string, readonly { cardinality: "one" | "many" }[]>
> = syncedSchema.relationships;

/** Builds a query from a syntax tree, only with the public methods of the query builder. */
function rebuild(query: AnyQuery, tree: AST, format: Format, isRelatedToOne: boolean): AnyQuery {
  const { where, related = [], orderBy = [], start, limit } = tree;
  let built = where ? query.where(() => where) : query;
  for (const { subquery } of related) {
    const name = subquery.alias!; // The relationship's name.
    const isToOne = relationships[tree.table]![name]![0]!.cardinality === "one";
    built = built.related(name, (rows) =>
      rebuild(rows, subquery, format.relationships[name]!, isToOne),
    );
  }
  for (const [column, direction] of orderBy) {
    built = built.orderBy(column, direction);
  }
  if (start) {
    built = built.start(start.row, { inclusive: !start.exclusive });
  }
  // A relationship to one row gives a single row already, without a call of `one`.
  if (format.singular && !isRelatedToOne) {
    return built.one();
  }
  return limit === undefined ? built : built.limit(limit);
}
