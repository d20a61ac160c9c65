/*
 * Calls mutators of the client's registry in an offline client and reads its tables back, to show
 * what a user sees before a server answers. The last two tests guard the border to the server:
 * mutators that need a server transaction must fail in a client, and the client's bundle must not
 * pull in server modules.
 */
import { createBuilder } from "@rocicorp/zero";
import { build } from "esbuild";
import { expect, it } from "vitest";
import { nodeDataIdentity } from "../shared/nodes/node-identity.ts";
import { syncedSchema } from "../shared/sync/synced-schema.ts";
import { clientMutatorRegistry } from "./client-mutator-registry.ts";
import { offlineClient, timestamp } from "./testing/fixtures.ts";
import { server } from "./testing/test-database.ts";

const { flows, projects, favorites } = clientMutatorRegistry;
const from = createBuilder(syncedSchema);

it("refuses an argument of a wrong type, both at compile time and at run time", async () => {
  const client = offlineClient();
  // @ts-expect-error The name is no text.
  const call = projects.createProject({ id: "p", name: 7, timestamp });
  // A refused argument arrives as a resolved value with an `error`, not as a rejected promise, so
  // the test awaits it and inspects the result.
  expect(await client.mutate(call).client).toMatchObject({
    error: { message: expect.stringContaining("name: Expected string, actual 7") },
  });
  expect(await client.run(from.projects)).toEqual([]);
});

it("a client shows a new query as queued at once", async () => {
  const client = offlineClient();
  // Both calls share these ids, so `executeNode` runs the very node and version that the first
  // call created.
  const ids = { nodeId: "n", versionId: "v", timestamp };
  await client.mutate(
    flows.createFlowWithQueryNode({
      ...ids,
      flowId: "f",
      runId: "r1",
      name: "",
      sql: "select 1",
      analyticalDatabaseConfigId: "c",
    }),
  ).client;
  // The empty `name` passed above is replaced by a default title.
  expect(await client.run(from.flows)).toMatchObject([
    { name: "Untitled Flow", isEphemeral: true },
  ]);
  expect(await client.run(from.nodes)).toMatchObject([
    { name: "Untitled Node", latestVersionId: "v" },
  ]);
  await client.mutate(flows.executeNode({ ...ids, runId: "r2" })).client;
  // The version has moved on from run "r1" to "r2", and is queued although nothing has executed.
  expect(await client.run(from.nodeVersions)).toMatchObject([
    { latestRunId: "r2", latestRunStatus: "queued" },
  ]);
  // The first run's key is derived from the node's content, while the second run gets a
  // placeholder made from its own id.
  expect(await client.run(from.nodeRuns)).toMatchObject([
    {
      cacheKey: nodeDataIdentity({
        nodeId: "n",
        renderedContent: "select 1",
        upstreamDataVersions: [],
      }),
    },
    { cacheKey: "pending-run-r2" },
  ]);
});

it("keeps a favorite's title when it is added again without one", async () => {
  const client = offlineClient();
  await client.mutate(
    favorites.addFavorite({ itemType: "node", itemId: "n", title: "Kept", sortOrder: 4 }),
  ).client;
  await client.mutate(favorites.addFavorite({ itemType: "node", itemId: "n" })).client;
  // The title survives, but `sortOrder` falls from 4 to 0: it is not kept when the second call
  // omits it.
  expect(await client.run(from.favorites)).toMatchObject([{ title: "Kept", sortOrder: 0 }]);
});

it.each([
  [server.agents.deleteAgent({ agentId: "a" }), "Server mutator override"],
  [server.datasets.updateDatasetAccess({ datasetId: "d", mode: "hidden" }), "Server-only mutator"],
])("a mutator that only the server can run fails in a client", async ({ mutator, args }, what) => {
  // Calls the mutator's function directly with a bare transaction. `as never` gets this past the
  // type checker, and the location alone must be enough to make it fail.
  await expect(mutator.fn({ tx: { location: "client" }, args, ctx: {} } as never)).rejects.toThrow(
    `${what} requires a server transaction`,
  );
});

it("the client's bundle contains neither a database driver nor the sync server", async () => {
  // Nothing is written to disk. The test needs just the metafile, whose inputs list the modules
  // that went into the bundle.
  const { metafile } = await build({
    entryPoints: [`${import.meta.dirname}/client-mutator-registry.ts`],
    bundle: true,
    platform: "node",
    format: "esm",
    write: false,
    metafile: true,
  });
  const modules = Object.keys(metafile.inputs);
  // Proves that the list holds real dependencies. With an empty list, the check below would pass
  // without testing anything.
  expect(modules).toContainEqual(expect.stringContaining("@rocicorp/zero/"));
  expect(
    modules.filter((path) =>
      /node_modules\/(pg|postgres)|zero-server|zero-sqlite3|mutators\/server/.test(path),
    ),
  ).toEqual([]);
});
