import { randomUUID } from "node:crypto";
import { Zero } from "@rocicorp/zero";
import { expect, it, onTestFinished, vi } from "vitest";
import { clientMutatorRegistry } from "../client-mutator-registry.ts";
import { databaseForFile, denied, offlineClient, timestamp } from "../testing/fixtures.ts";
import { ME, server } from "../testing/test-database.ts";
import { appRuntimeMutators } from "./app-runtime-mutators.ts";
import { appRuntimeQueries, appRuntimeSchema } from "./app-runtime-schema.ts";

const db = await databaseForFile();
const { artifactElements } = server;

async function storeDocument(artifact = {}) {
  const [docId, elementId] = [randomUUID(), randomUUID()];
  await db.insert("artifact_versions", {
    artifact_id: await db.insert("artifacts", artifact),
    element_doc_id: docId,
  });
  await db.insert("artifact_elements", { doc_id: docId, id: elementId, origin: "ai" });
  return { docId, elementId };
}
const activityOf = (docId: string) =>
  db.rows("select pending_author_ids from artifact_element_doc_activity where doc_id = $1", docId);

it("records who edits a document, and makes the acting user the author of a comment", async () => {
  const element = await storeDocument();
  await db.run(
    artifactElements.createComment({
      ...element,
      id: "c",
      body: "b",
      authorId: "boss",
      createdAt: 1,
    }),
  );
  expect(await db.row("artifact_element_comments", "c")).toMatchObject({
    author_id: "me",
    created_at: null,
    status: "open",
  });
  expect(await activityOf(element.docId)).toEqual([]);
  await db.run(artifactElements.updateElementText({ ...element, text: "t" }));
  expect(await db.row("artifact_elements", element.elementId)).toMatchObject({
    text: "t",
    origin: "human",
  });
  expect(await activityOf(element.docId)).toEqual([{ pending_author_ids: ["me"] }]);
});

it("stores an edit even if recording its author fails", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const element = await storeDocument();
  await db.rows(
    "alter table artifact_element_doc_activity add constraint refuses check (false) not valid",
  );
  onTestFinished(async () => {
    warn.mockRestore();
    await db.rows("alter table artifact_element_doc_activity drop constraint refuses");
  });
  await db.run(artifactElements.updateElementText({ ...element, text: "kept" }));
  expect(await db.row("artifact_elements", element.elementId)).toMatchObject({ text: "kept" });
  expect(warn).toHaveBeenCalledExactlyOnceWith("artifact element activity mark failed", {
    docId: element.docId,
    cause: expect.objectContaining({ constraint: "refuses" }),
  });
});

it("refuses changes to a locked document and to another document's elements", async () => {
  const [open, locked] = [await storeDocument(), await storeDocument({ system_purpose: "home" })];
  const commentId = await db.insert("artifact_element_comments", {
    id: "of-locked",
    doc_id: locked.docId,
  });
  for (const [call, code] of [
    [artifactElements.updateElementText({ ...locked, text: "t" }), "DOC_IMMUTABLE"],
    [
      artifactElements.resolveComment({ docId: open.docId, commentId, resolvedAt: timestamp }),
      "ELEMENT_NOT_FOUND",
    ],
    [artifactElements.deleteElement({ ...open, subtreeIds: ["other"] }), "INVALID_SUBTREE"],
    [
      artifactElements.deleteElement({ ...open, subtreeIds: [open.elementId, locked.elementId] }),
      "ELEMENT_NOT_FOUND",
    ],
  ] as const) {
    await expect(db.run(call)).rejects.toMatchObject({
      _tag: "ArtifactElementDocIntegrityError",
      code,
    });
  }
});

it("refuses an edit at once in the client if the user lacks the permission", async () => {
  const call = clientMutatorRegistry.artifactElements.updateElementText({
    docId: "d",
    elementId: "e",
    text: "t",
  });
  expect(await offlineClient({ ...ME, permissions: [] }).mutate(call).client).toMatchObject({
    error: {
      message: "You do not have permission to perform this action",
      details: denied("ZeroMutatorPermissionError"),
    },
  });
});

it("the mutators of K-apps store the caller's values, but no undeclared fields", async () => {
  const client = new Zero({
    schema: appRuntimeSchema,
    userID: "me",
    cacheURL: null,
    kvStore: "mem",
    mutators: appRuntimeMutators,
    logLevel: "error",
  });
  onTestFinished(() => client.close());
  const { elements, comments } = appRuntimeMutators;
  const docId = "doc";
  const rows = ["a", "b", "c"].map(
    (id) =>
      ({
        id,
        parentElementId: null,
        sortOrder: 0,
        kind: "text",
        tag: null,
        attrs: {},
        text: id,
      }) as const,
  );
  const target = { kind: "surface-point", elementId: "a", x: 1, y: 2 } as const;
  const withExtra = { ...target, extra: 1 };
  await client.mutate(elements.insertElementRows({ docId, rows })).client;
  await client.mutate(
    elements.reorderSiblings({ docId, parentElementId: null, orderedIds: ["c", "b", "a"] }),
  ).client;
  await client.mutate(elements.deleteElement({ docId, elementId: "b", subtreeIds: ["b"] })).client;
  await client.mutate(
    comments.createComment({
      id: "k",
      docId,
      elementId: "a",
      body: "b",
      target: withExtra,
      createdAt: 7,
    }),
  ).client;

  expect(await client.run(appRuntimeQueries.elementsForDoc(docId))).toMatchObject([
    { id: "c" },
    { id: "a" },
  ]);
  const [comment] = await client.run(appRuntimeQueries.commentsForDoc(docId));
  expect(comment).toMatchObject({ authorId: "human", createdAt: 7 });
  expect(comment!.target).toEqual(target);
  expect(await client.run(appRuntimeQueries.appMetadataForId("none"))).toBeUndefined();
});
