/** Runs the SQL statements on element documents in a real PostgreSQL. */
import { PGlite } from "@electric-sql/pglite";
import { Effect } from "effect";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { ZeroMutatorEnvironment } from "../mutator-environment.ts";
import { artifactElementDocActivityUpsert } from "./doc-activity.ts";
import { requireServerDocIntegrity } from "./doc-integrity.ts";

/**
 * One database serves all tests here and is not emptied between them, so tests must not reuse each
 * other's keys.
 */
let db: PGlite;
// The tables have just the columns that the statements and the tests use, and no foreign keys. The
// primary key on `doc_id` of the activity table is essential: PostgreSQL refuses `on conflict
// (doc_id)` without a matching unique constraint.
beforeAll(async () => {
  db = await PGlite.create();
  await db.exec(`
    create table artifacts (
      id uuid primary key, organization_id text, is_private boolean, private_owner_user_id text,
      system_purpose text
    );
    create table artifact_versions (
      id uuid primary key, artifact_id uuid, organization_id text, element_doc_id text,
      is_private boolean, private_owner_user_id text, private_runtime_kind text
    );
    create table looker_dashboard_translation_targets (
      artifact_id uuid, organization_id text, lifecycle_state text
    );
    create table artifact_elements (
      doc_id text, id text, organization_id text, primary key (doc_id, id)
    );
    create table artifact_element_doc_activity (
      doc_id text primary key, organization_id text not null, last_edit_at timestamptz not null,
      pending_author_ids jsonb not null, pending_has_ai_edit boolean not null,
      created_at timestamptz not null, updated_at timestamptz not null
    );
  `);
});
afterAll(() => db.close());

describe("requireServerDocIntegrity", () => {
  // Never reset, so that each stored document gets ids of its own in the shared database.
  let documents = 0;

  /** Stores a document of the organisation "org" that holds the elements e1 and e2. */
  async function storeDocument({ artifact = {}, version = {}, lifecycleState = "" } = {}) {
    documents += 1;
    const docId = `doc-${documents}`;
    // The last group of a UUID has twelve digits, hence the padding: document 3 gets an id that
    // ends in 000000000003. The artifact and its version can share it because they are in
    // different tables.
    const id = `00000000-0000-0000-0000-${String(documents).padStart(12, "0")}`;
    // Columns that a test does not set stay null, which the check reads as not private and not
    // managed by the product. The spread comes last so that a test can override the defaults.
    await insert("artifacts", { id, organization_id: "org", ...artifact });
    await insert("artifact_versions", {
      id,
      artifact_id: id,
      organization_id: "org",
      element_doc_id: docId,
      ...version,
    });
    // Without a row here the left join yields null for the lifecycle state, as for an artifact
    // that has no translation target.
    if (lifecycleState !== "") {
      await insert("looker_dashboard_translation_targets", {
        artifact_id: id,
        organization_id: "org",
        lifecycle_state: lifecycleState,
      });
    }
    for (const element of ["e1", "e2"]) {
      await insert("artifact_elements", { doc_id: docId, id: element, organization_id: "org" });
    }
    return docId;
  }
  async function insert(table: string, row: Record<string, unknown>) {
    // Numbers the placeholders from `$1` in key order, the same order in which `Object.values`
    // supplies the parameters. Table and column names go into the SQL unescaped, so pass only
    // names written in this file.
    const places = Object.keys(row).map((_column, index) => `$${index + 1}`);
    await db.query(
      `insert into ${table} (${Object.keys(row).join()}) values (${places.join()})`,
      Object.values(row),
    );
  }

  /** Returns "fine", or the details and the message of the error. */
  function check(docId: string, elementIds: string[], { orgId = "org", location = "server" } = {}) {
    const ctx = { userId: "me", orgId, permissions: [] };
    const tx = {
      location,
      dbTransaction: {
        // The check spreads the query result into an array, so it needs the bare rows and not
        // PGlite's result object.
        query: async (text: string, params: unknown[]) => (await db.query(text, params)).rows,
      },
    };
    // `Effect.match` turns success and failure alike into a plain value, so an expected refusal
    // resolves the promise and can be compared directly.
    return Effect.runPromise(
      requireServerDocIntegrity(ctx, docId, elementIds).pipe(
        Effect.match({
          onSuccess: () => "fine",
          onFailure: (error) =>
            "details" in error ? { ...error.details, message: error.message } : error.message,
        }),
        Effect.provideService(ZeroMutatorEnvironment, {
          tx,
          ctx,
        } as unknown as ZeroMutatorEnvironment["Type"]),
      ),
    );
  }
  const name = "ArtifactElementDocIntegrityError";
  const immutable = { name, reason: "authorization-denied", message: "DOC_IMMUTABLE" };

  it("accepts only documents and elements of the user's own organisation", async () => {
    const docId = await storeDocument();
    expect(await check(docId, [])).toBe("fine");
    // The repeated id matters: the query finds two rows for three ids, and comparing with the
    // undeduplicated count would refuse the change.
    expect(await check(docId, ["e1", "e1", "e2"])).toBe("fine");
    expect(await check(docId, ["e1", "e3"])).toEqual({ name, message: "ELEMENT_NOT_FOUND" });
    // A document of another organisation is reported as missing, so the answer does not reveal
    // that it exists.
    expect(await check(docId, [], { orgId: "other" })).toEqual({ name, message: "DOC_NOT_FOUND" });
    expect(await check(docId, [], { location: "client" })).toBe(
      "Server mutator override requires a server transaction",
    );
  });

  // Both flags must be true and both owners must be the user. The last case below changes only the
  // artifact's owner, which is enough to make the document immutable.
  const ownRuntime = {
    artifact: { is_private: true, private_owner_user_id: "me" },
    version: {
      is_private: true,
      private_owner_user_id: "me",
      private_runtime_kind: "looker_dashboard",
    },
  };
  it.each<[string, Parameters<typeof storeDocument>[0], unknown]>([
    ["of the system", { artifact: { system_purpose: "onboarding" } }, immutable],
    ["that is being translated", { lifecycleState: "Managed" }, immutable],
    ["that was translated before", { lifecycleState: "Released" }, "fine"],
    ["that is private, though the user's own", { version: { is_private: true } }, immutable],
    ["that is the user's own dashboard runtime", ownRuntime, "fine"],
    [
      "that is another user's dashboard runtime",
      { ...ownRuntime, artifact: { is_private: true, private_owner_user_id: "you" } },
      immutable,
    ],
  ])("checks whether a document %s can be edited", async (_name, fields, outcome) => {
    expect(await check(await storeDocument(fields), [])).toEqual(outcome);
  });
});

it("records all authors of a document's edits, and whether an AI was among them", async () => {
  // Returns the whole table, so an expected list of one row also shows that later edits updated
  // the row and did not add another.
  const edit = async (authorId: string | null, isAiEdit: boolean, now: string) => {
    const { text, params } = artifactElementDocActivityUpsert({
      docId: "d",
      orgId: "org",
      authorId,
      isAiEdit,
      now,
    });
    await db.query(text, [...params]);
    const { rows } = await db.query("select * from artifact_element_doc_activity");
    return rows;
  };
  const [first, second, third] = [1, 2, 3].map((day) => `2024-01-0${day}T00:00:00.000Z`) as [
    string,
    string,
    string,
  ];
  // `created_at` keeps the time of the first edit throughout, because the update on conflict does
  // not set it.
  const row = { doc_id: "d", organization_id: "org", created_at: new Date(first) };
  const editedAt = (time: string) => ({ last_edit_at: new Date(time), updated_at: new Date(time) });
  expect(await edit(null, false, first)).toEqual([
    { ...row, ...editedAt(first), pending_author_ids: [], pending_has_ai_edit: false },
  ]);
  await edit("a", false, first);
  const both = { pending_author_ids: ["a", "b"], pending_has_ai_edit: true };
  expect(await edit("b", true, second)).toEqual([{ ...row, ...editedAt(second), ...both }]);
  // Author "a" is already in the list and is not added again, and the flag stays true after this
  // human edit because the statement combines old and new with `or`.
  expect(await edit("a", false, third)).toEqual([{ ...row, ...editedAt(third), ...both }]);
});
