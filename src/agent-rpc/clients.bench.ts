/**
 * Measures how long the plain and the typed client take to load and to make calls. The first typed
 * call also loads the dataset operations. Each later typed call makes a new client, because the
 * client of the previous call is closed by then.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";

const server = createServer(async (request, response) => {
  const { id } = JSON.parse(await text(request)) as { id: string };
  response.end(
    JSON.stringify([{ _tag: "Exit", requestId: id, exit: { _tag: "Success", value: [] } }]),
  );
});
await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
const serverUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
const credentials = { serverUrl, apiToken: "token", orgId: "org" };

const { callAgentRpc } = await timed(
  "import of the plain client",
  "a few ms",
  () => import("./plain-client.ts"),
);
const plainCall = () => callAgentRpc({ ...credentials, cliToken: "token" }, "GetAgentTodos", {});
await timed("first plain call, which loads Node's fetch", "-", plainCall);
await timed("later plain call", "-", plainCall);

const { getManagedDatasetQueryCatalog } = await timed(
  "import of the typed client with its libraries",
  "150 ms with the start of Node",
  () => import("./dataset-calls.ts"),
);
const typedCall = () => getManagedDatasetQueryCatalog(credentials);
await timed("first typed call", "100 ms", typedCall);

const LATER_CALLS = 50;
const startedAt = performance.now();
for (let call = 0; call < LATER_CALLS; call++) {
  await typedCall();
  // Wait until this call's client is closed, which happens on the next turn of the event loop.
  await new Promise(setImmediate);
}
print(
  "later typed call with a new client",
  "2 ms and the exchange",
  (performance.now() - startedAt) / LATER_CALLS,
);

server.closeAllConnections();
server.close();

async function timed<Result>(
  what: string,
  aim: string,
  run: () => Promise<Result>,
): Promise<Result> {
  const startedAt = performance.now();
  const result = await run();
  print(what, aim, performance.now() - startedAt);
  return result;
}

function print(what: string, aim: string, tookMs: number): void {
  console.log(`${what}: ${tookMs.toFixed(1)} ms (aim: ${aim})`);
}
