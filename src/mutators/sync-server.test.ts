/** Tests mutators with a real client, the real sync server, and PostgreSQL behind it. */
import { randomUUID } from "node:crypto";
import { json } from "node:stream/consumers";
import { type ReadonlyJSONValue, Zero, mustGetMutator, mustGetQuery } from "@rocicorp/zero";
import { handleMutateRequest, handleQueryRequest } from "@rocicorp/zero/server";
import { Effect } from "effect";
import { expect, it, onTestFinished } from "vitest";
import { loopbackServer } from "../base/testing/loopback-server.ts";
import { reservePort } from "../base/testing/reserve-port.ts";
import { syncedQueries } from "../shared/sync/synced-queries.ts";
import { syncedSchema } from "../shared/sync/synced-schema.ts";
import { startSyncServer } from "../shared/sync/testing/sync-server.ts";
import { clientMutatorRegistry } from "./client-mutator-registry.ts";
import * as ServerMutators from "./server-mutators.ts";
import { databaseForFile, denied, timestamp } from "./testing/fixtures.ts";
import { ME as ctx } from "./testing/test-database.ts";

const db = await databaseForFile();

it("shows a change at once, then the server's result, and reverts a refused change", async () => {
  const mine = await db.insert("projects", { name: "Mine", created_by: "me", sort_order: 1 });
  const others = await db.insert("projects", {
    name: "Not mine",
    created_by: "colleague",
    sort_order: 2,
  });
  const serverMutators = Effect.runSync(
    Effect.provide(ServerMutators.ZeroServerMutators, ServerMutators.layer),
  );

  // Mutations wait here on the server until the test has seen the client's own result.
  let gate = Promise.withResolvers<void>();
  const product = await loopbackServer(async (request, response) => {
    const { pathname, searchParams: query } = new URL(request.url!, "http://product");
    const asked = { query, body: (await json(request)) as ReadonlyJSONValue, userID: ctx.userId };
    const answer = pathname.endsWith("/query")
      ? handleQueryRequest({
          ...asked,
          schema: syncedSchema,
          handler: (name, args) => mustGetQuery(syncedQueries, name).fn({ args, ctx }),
        })
      : gate.promise.then(() =>
          handleMutateRequest({
            ...asked,
            dbProvider: db.provider,
            handler: (transact) =>
              transact((tx, name, args) =>
                mustGetMutator(serverMutators, name).fn({ tx, args, ctx }),
              ),
          }),
        );
    response.setHeader("content-type", "application/json").end(JSON.stringify(await answer));
  });
  const syncServer = await startSyncServer({
    databaseUrl: db.url,
    origin: product.url,
    port: await reservePort(),
  });
  onTestFinished(syncServer.stop);
  const client = new Zero({
    schema: syncedSchema,
    userID: ctx.userId,
    auth: "token",
    cacheURL: syncServer.url,
    kvStore: "mem",
    mutators: clientMutatorRegistry,
    context: ctx,
    logLevel: "error",
    onUpdateNeeded: () => {},
    onClientStateNotFound: () => {},
  });
  onTestFinished(() => client.close());
  const projects = client.materialize(syncedQueries.projects.forOrg({}));
  const sharing = client.materialize(syncedQueries.projects.shareSettings({ projectId: mine }));
  const names = () => projects.data.map(({ name }) => name);
  const members = () => sharing.data?.userAccess.map(({ userId }) => userId);
  await expect.poll(names).toEqual(["Mine", "Not mine"]);
  await expect.poll(members).toEqual([]);

  const invited = ["guest", "me"].map((memberUserId) => ({ id: randomUUID(), memberUserId }));
  const shared = client.mutate(
    clientMutatorRegistry.projects.updateShareSettings({
      projectId: mine,
      shareScope: "private",
      previousMemberIds: [],
      members: invited,
      timestamp,
    }),
  );
  await shared.client;
  await expect.poll(members).toEqual(["guest", "me"]);
  gate.resolve();
  expect(await shared.server).toEqual({ type: "success" });
  await expect.poll(members).toEqual(["guest"]); // the server leaves out the project's creator

  gate = Promise.withResolvers();
  const renamed = client.mutate(
    clientMutatorRegistry.projects.updateProject({ projectId: others, name: "Taken", timestamp }),
  );
  await renamed.client;
  await expect.poll(names).toEqual(["Mine", "Taken"]);
  gate.resolve();
  expect(await renamed.server).toMatchObject({
    type: "error",
    error: {
      message: "Only the person who created this project, or a workspace admin, can edit it.",
      details: denied("ProjectAccessGuardError"),
    },
  });
  await expect.poll(names).toEqual(["Mine", "Not mine"]);
});
