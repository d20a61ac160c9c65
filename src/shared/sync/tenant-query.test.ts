import { createBuilder, createSchema, type Query, string, table } from "@rocicorp/zero";
import { asQueryInternals } from "@rocicorp/zero/bindings";
import { describe, expect, it } from "vitest";
import { z } from "zod";
import type { SyncedSchema } from "./synced-schema.ts";
import {
  assertTenantQueryOrgFilter,
  defineTenantQuery,
  likeContainsPattern,
  syncedQueryBuilder,
} from "./tenant-query.ts";

const ctx = { userId: "me", orgId: "mine", permissions: [] };

describe("defineTenantQuery", () => {
  const treeOf = (query: Query<"projects", SyncedSchema, any>) => {
    const { fn } = defineTenantQuery(z.object({}), () => query);
    return asQueryInternals(fn({ args: {}, ctx }) as typeof query).ast;
  };

  it("adds the organisation to every read, and keeps everything else in the query", () => {
    const build = (
      org: <Q extends { where(column: "organizationId", value: string): Q }>(q: Q) => Q,
    ) =>
      org(syncedQueryBuilder.projects)
        .where(({ cmp, exists, or }) =>
          or(
            cmp("createdBy", "me"),
            exists("reports", (reports) => org(reports)),
          ),
        )
        .related("reports", (reports) =>
          org(reports)
            .where("status", "published")
            .related("currentVersion", (version) => org(version).one())
            .orderBy("updatedAt", "desc")
            .limit(5),
        )
        .orderBy("sortOrder", "asc")
        .start({ id: "p", sortOrder: 3 })
        .limit(7);
    const written = build((query) => query.where("organizationId", "mine"));
    expect(treeOf(build((query) => query))).toEqual(asQueryInternals(written).ast);
    expect(treeOf(written)).toEqual(asQueryInternals(written).ast);
  });

  it("adds its own filter if the query's filter also lets other organisations' rows pass", () => {
    const { projects } = syncedQueryBuilder;
    for (const query of [
      projects.where(({ cmp, or }) => or(cmp("organizationId", "mine"), cmp("createdBy", "me"))),
      projects.where("organizationId", "other"),
      projects.where("organizationId", "!=", "mine"),
    ]) {
      expect(treeOf(query)).toEqual(asQueryInternals(query.where("organizationId", "mine")).ast);
    }
  });
});

describe("assertTenantQueryOrgFilter", () => {
  it("names the table that is read without a filter on the organisation", () => {
    const query = syncedQueryBuilder.projects
      .where("organizationId", "mine")
      .where(({ cmp, exists, or }) => or(cmp("createdBy", "me"), exists("reports")));
    expect(() => assertTenantQueryOrgFilter(query, "mine")).toThrow(
      'defineTenantQuery: tenant-table read "reports" missing org filter after AST projection',
    );
  });

  it("refuses a table without an organizationId column, and an object that is no query", () => {
    const plans = table("plans").columns({ id: string() }).primaryKey("id");
    const builder = createBuilder(createSchema({ tables: [plans] }));
    expect(() => assertTenantQueryOrgFilter(builder.plans, "mine")).toThrow(
      'defineTenantQuery: top-level table "plans" is not classified as a tenant table',
    );
    expect(() => assertTenantQueryOrgFilter({}, "mine")).toThrow(
      /^defineTenantQuery: .* no longer available$/,
    );
  });
});

it.each([
  { term: undefined, pattern: null },
  { term: " \t", pattern: null },
  { term: " a b ", pattern: "%a b%" },
  { term: String.raw`50%_\ `, pattern: String.raw`%50\%\_\\%` },
])("searches for $term with the pattern $pattern", ({ term, pattern }) => {
  expect(likeContainsPattern(term)).toBe(pattern);
});
