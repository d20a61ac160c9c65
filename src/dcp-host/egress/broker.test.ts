import type { IncomingMessage, ServerResponse } from "node:http";
import { gzipSync } from "node:zlib";
import { describe, expect, it } from "vitest";
import { loopbackServer } from "../../base/testing/loopback-server.ts";
import {
  type DcpHostFetchRequest,
  MAX_RESPONSE_BODY_BYTES,
} from "../../dcp/host-fetch/requests.ts";
import { isSameDecisionKey } from "../permissions/consent-check.ts";
import type { PermissionDecision } from "../protocol.ts";
import { LOOPBACK_NETWORK } from "../testing/test-plugins.ts";
import { createDcpHostEgress } from "./broker.ts";
import { fetchWithPinnedAddresses } from "./pinned-fetch.ts";

const SECRET = "Sup3r-secret-key";
const secrets: Record<string, string> = { key: SECRET, user: "anna", pin: "77-b" };
const secret = (name: string) => ({ _tag: "DcpSecretReference", name }) as const;
const template = (name = "key") => ({
  chunks: [{ _tag: "Secret", encoding: "raw", reference: secret(name) }] as const,
});
const login = (username: string, password: string) =>
  ({
    _tag: "BasicAuthorization",
    username: secret(username),
    password: secret(password),
  }) as const;
const withHeader = (name?: string) => ({
  headers: [{ _tag: "TemplateHeader", name: "x-key", value: template(name) }] as const,
});

/**
 * Every host name leads to one loopback server, but inner.test also has a private address. The
 * server redirects to the URL in the parameter `to`, in which it replaces KEY by the parameter
 * `key`. Secrets may be sent only to a.test.
 */
async function setUp(
  network = {},
  answer = (_: IncomingMessage, response: ServerResponse): unknown => response.end("fine"),
) {
  const [reached, lookedUp, events, stored] = [
    [] as string[],
    [] as string[],
    [] as object[],
    [] as PermissionDecision[],
  ];
  const { port } = await loopbackServer((request, response) => {
    const url = new URL(`http://${request.headers.host}${request.url}`);
    reached.push(url.hostname);
    const location = url.searchParams.get("to")?.replace("KEY", url.searchParams.get("key") ?? "");
    return location ? response.writeHead(302, { location }).end() : answer(request, response);
  });
  const broker = createDcpHostEgress({
    async lookup(host) {
      lookedUp.push(host);
      return [
        { address: "127.0.0.1" },
        ...(host === "inner.test" ? [{ address: "10.0.0.1" }] : []),
      ];
    },
    fetch: fetchWithPinnedAddresses,
    resolveSecret: (_plugin, name) => secrets[name],
    isApproved: (_plugin, _name, host) => host === "a.test",
    recordAudit: (event) => events.push(event),
    decisions: {
      find: (key) => stored.find((decision) => isSameDecisionKey(decision, key)),
      recordDecisionIfUnchanged: (decision) => stored.push(decision),
    },
  });
  const unregister = broker.register({
    executionId: "run",
    pluginId: "shop",
    pluginVersion: "1",
    permissions: { network: { ...LOOPBACK_NETWORK, ...network }, secrets: [] },
    approvedSecretNames: [...Object.keys(secrets), "empty"],
  });
  const send = (url: string, rest: Partial<DcpHostFetchRequest> = {}) =>
    broker.execute({
      executionId: "run",
      request: { url: url.replaceAll(".test", `.test:${port}`), ...rest },
    });
  return { send, unregister, reached, lookedUp, events, stored };
}

describe("the egress broker", () => {
  const inQuery = { query: [{ name: "key", value: template() }] };
  it.each([
    [{ allowedHosts: ["a.test"] }, "http://b.test/", {}, "Host b.test not in allowed list"],
    [{ blockPrivateIps: true }, "http://inner.test/", {}, "Access to private IPs is blocked"],
    [{ blockPrivateIps: true }, "http://[::ffff:a00:1]/", {}, "Access to private IPs is blocked"],
    [{}, "file:///etc/passwd", {}, "Only HTTP and HTTPS egress"],
    [{}, "http://[", {}, "The host egress request failed safely."],
    [{}, "http://b.test/", { redirect: "error" as const }, "does not permit redirects"],
    [{}, "http://b.test/", withHeader(), "Approval is required before key can be sent to b.test."],
    [{}, "http://b.test/KEY", inQuery, "Approval is required before key can be sent to b.test."],
    [{}, "http://KEY.b.test/", inQuery, "names a host that contains a secret"],
  ])(
    "with the network rules %j refuses a redirect to %s (case %#)",
    async (network, target, rest, message) => {
      const { send, reached, events } = await setUp(network);
      await expect(send(`http://a.test/?to=${target}`, rest)).rejects.toThrow(message);
      expect(reached).toEqual(["a.test"]);
      expect(events).toHaveLength(1);
      expect(JSON.stringify(events).toLowerCase()).not.toContain(SECRET.toLowerCase());
    },
  );

  it("does no DNS lookup for a host that it refuses anyway", async () => {
    const { send, lookedUp } = await setUp({ level: "prompt", allowedHosts: ["*.a.test"] });
    await expect(send("http://data.b.test/")).rejects.toThrow("not in allowed list");
    await expect(send("http://data.a.test/")).rejects.toThrow("was not approved");
    expect(lookedUp).toEqual([]);
  });

  it("obeys a changed decision of the user from the next request on", async () => {
    const { send, stored, reached } = await setUp({ level: "prompt" });
    await expect(send("http://a.test/")).rejects.toThrow(
      "Permission prompt for network a.test was not approved",
    );
    expect(stored).toMatchObject([
      { permissionType: "network", resource: "a.test", granted: false },
    ]);
    stored[0] = { ...stored[0]!, granted: true };
    await send("http://a.test/");
    stored[0] = { ...stored[0], granted: false };
    for (const url of ["http://a.test/", "http://A.TEST./"]) {
      await expect(send(url)).rejects.toThrow(
        "network.fetch for a.test was denied by a stored decision",
      );
    }
    expect(reached).toHaveLength(1);
  });

  it("stores at most 50 refusals per run", async () => {
    const { send, stored } = await setUp({ level: "prompt" });
    for (let host = 0; host < 51; host++) {
      await expect(send(`http://h${host}.test/`)).rejects.toThrow("was not approved");
    }
    expect(stored).toHaveLength(50);
  });

  it.each([
    ["other", "Secret other is not available to this plugin execution."],
    ["empty", "Secret empty is not configured."],
  ])("sends no request when it cannot use the secret %s", async (name, message) => {
    const { send, reached } = await setUp();
    await expect(send("http://a.test/", withHeader(name))).rejects.toThrow(message);
    expect(reached).toEqual([]);
  });

  it("redacts a secret in the response, and in the responses to later requests", async () => {
    let heard = "";
    const { send, events } = await setUp({}, (request, response) => {
      heard ||= String(request.headers["x-key"]);
      response.writeHead(200, heard, { echo: heard, [heard]: "1" }).end(`key ${btoa(heard)}`);
    });
    for (const response of [
      await send("http://a.test/", withHeader()),
      await send("http://a.test/"),
    ]) {
      expect(response).toMatchObject({ statusText: "[REDACTED]", bodyText: "key [REDACTED]" });
      expect(JSON.stringify(response).toLowerCase()).not.toContain(SECRET.toLowerCase());
    }
    expect(heard).toBe(SECRET);
    expect(events[0]).toMatchObject({
      eventType: "secret_egress_completed",
      destinationHost: "a.test",
      secretNames: ["key"],
    });
  });

  it.each([
    { username: "user", name: "Susanna" },
    { username: "key", name: "Sus[REDACTED]" },
  ])(
    "redacts a password, but leaves a short user name in other words (case %#)",
    async ({ username, name }) => {
      const { send } = await setUp({}, ({ headers: { authorization = "" } }, response) => {
        const pair = atob(authorization.replace("Basic ", ""));
        const [user, password] = pair.split(":");
        response.end(`Sus${user} ${password} ${pair} ${authorization}`);
      });
      const { bodyText } = await send("http://a.test/", { headers: [login(username, "pin")] });
      expect(bodyText).toBe(`${name} [REDACTED] [REDACTED] Basic [REDACTED]`);
    },
  );

  it.each<Partial<DcpHostFetchRequest>>([
    { headers: [login("pin", "pin")] },
    { headers: [login("pin", "key")], query: [{ name: "pin", value: template("pin") }] },
  ])("redacts a short secret that is not only a user name (case %#)", async (request) => {
    const { send } = await setUp({}, (_, response) => response.end(`pin ${secrets["pin"]}`));
    expect(await send("http://a.test/", request)).toMatchObject({ bodyText: "pin [REDACTED]" });
  });

  it("stops following redirects after 20 requests", async () => {
    const { send, reached } = await setUp({}, (_, response) =>
      response.writeHead(307, { location: "/" }).end(),
    );
    await expect(send("http://a.test/")).rejects.toThrow("Maximum redirect count of 20 exceeded.");
    expect(reached).toHaveLength(20);
  });

  it("refuses a response that is too large, by its declared length or after decompression", async () => {
    const { send } = await setUp({}, ({ url }, response) => {
      if (url === "/full") return response.end(Buffer.alloc(MAX_RESPONSE_BODY_BYTES));
      if (url === "/declared")
        return response.setHeader("content-length", MAX_RESPONSE_BODY_BYTES + 1).flushHeaders();
      return response
        .setHeader("content-encoding", "gzip")
        .end(gzipSync(Buffer.alloc(MAX_RESPONSE_BODY_BYTES + 1)));
    });
    expect((await send("http://a.test/full")).bodyText.length).toBe(MAX_RESPONSE_BODY_BYTES);
    for (const path of ["declared", "packed"]) {
      await expect(send(`http://a.test/${path}`)).rejects.toMatchObject({
        reason: "ResponseTooLarge",
      });
    }
  });

  it("reports a connection that fails immediately, instead of crashing the application", async () => {
    const url = new URL("https://a.test/");
    const noWayThere = {
      resolvedAddresses: ["255.255.255.255"],
      signal: AbortSignal.timeout(9_000),
    };
    await expect(
      fetchWithPinnedAddresses({ url, method: "GET", headers: [], ...noWayThere }),
    ).rejects.toMatchObject({ cause: { syscall: "connect" } });
  });

  it("aborts the requests of an execution when it ends, and refuses further ones", async () => {
    const { send, unregister } = await setUp({}, () => unregister());
    await expect(send("http://a.test/")).rejects.toThrow("The request to a.test failed.");
    await expect(send("http://a.test/")).rejects.toThrow("The DCP egress execution is not active.");
  });
});
