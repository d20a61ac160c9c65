/*
 * Checks the path of a plugin's request from its description to what is sent, and on through
 * redirects. The helpers build templates of literal and secret chunks, and each request is decoded
 * by its schema before the functions under test see it. Rendering combines it with a URL and the
 * secret values, while the redirect tests need no secret values. The remaining tests cover the
 * refusals, the order in which secrets are collected, and an error's way through JSON.
 */
import { Schema } from "effect";
import { describe, expect, it } from "vitest";
import { resolveHostFetchRedirect, rewriteRequestForRedirect } from "./redirects.ts";
import {
  assertEgressUrlAllowed,
  collectSecretReferences,
  parseHostFetchUrl,
  renderHostFetchRequest,
} from "./render.ts";
import { DcpHostFetchRequest, DcpSecretHostApprovalRequiredError } from "./requests.ts";

const reference = (name: string) => ({ _tag: "DcpSecretReference" as const, name });
const secret = (name: string, encoding: "raw" | "uri_component" | "base64" = "raw") => ({
  _tag: "Secret" as const,
  reference: reference(name),
  encoding,
});
const text = (value: string) => ({ _tag: "Literal" as const, value });
const template = (...chunks: Array<ReturnType<typeof secret> | ReturnType<typeof text>>) => ({
  chunks,
});

/**
 * The umlaut and the space make the encodings of the key distinguishable: %C3%A4%20b as a URI
 * component, %C3%A4+b in a form, and w6QgYg== in base64.
 */
const values = new Map([
  ["user", "anna"],
  ["key", "ä b"],
]);
const request = (members: object) =>
  Schema.decodeUnknownSync(DcpHostFetchRequest)({ url: "https://shop.test/a?x=1", ...members });
/**
 * Each call gets its own URL object, so parameters added in one test cannot appear in another.
 */
const render = (members: object) =>
  renderHostFetchRequest(request(members), new URL("https://shop.test/a?x=1"), values);

describe("renderHostFetchRequest", () => {
  it("inserts secrets into query, headers and body", () => {
    const rendered = render({
      query: [{ name: "k", value: template(text("id-"), secret("key")) }],
      headers: [
        {
          _tag: "TemplateHeader",
          name: "X-Key",
          value: template(secret("key", "base64"), text("."), secret("key", "uri_component")),
        },
        { _tag: "BasicAuthorization", username: reference("user"), password: reference("key") },
      ],
      body: { _tag: "FormBody", fields: [{ name: "a b", value: template(secret("key")) }] },
    });
    expect(rendered).toMatchObject({
      url: { href: "https://shop.test/a?x=1&k=id-%C3%A4+b" },
      headers: [
        ["X-Key", "w6QgYg==.%C3%A4%20b"],
        ["authorization", `Basic ${btoa("anna:\u00c3\u00a4 b")}`],
        ["content-type", "application/x-www-form-urlencoded;charset=UTF-8"],
      ],
      body: "a+b=%C3%A4+b",
    });
  });

  it("keeps a declared content type, and the types of JSON fields", () => {
    const rendered = render({
      headers: [
        { _tag: "TemplateHeader", name: "Content-Type", value: template(text("application/x")) },
      ],
      body: {
        _tag: "JsonObjectBody",
        fields: [
          { name: "key", value: template(secret("key")) },
          { name: "n", value: 1 },
          { name: "n", value: null },
        ],
      },
    });
    // The exact list shows that no second content type is added beside the declared one.
    expect(rendered.headers).toEqual([["Content-Type", "application/x"]]);
    // Of two fields with the same name, the last one counts, and its null is kept as a value
    // instead of removing the field.
    expect(rendered.body).toBe('{"key":"ä b","n":null}');
  });

  // Each case is a function, so nothing is thrown while the table is built, only inside the
  // assertion. The data URL has an empty host, which is why its message names no destination.
  it.each([
    [
      () => render({ headers: [{ _tag: "TemplateHeader", name: "Host", value: template() }] }),
      "InvalidRequest",
      "The Host header is controlled by the host egress proxy.",
    ],
    [
      () => render({ query: [{ name: "k", value: template(secret("none")) }] }),
      "SecretUnavailable",
      "Secret none is not configured.",
    ],
    [() => parseHostFetchUrl("/a"), "InvalidRequest", "The host fetch URL is invalid."],
    [
      () => assertEgressUrlAllowed(new URL("ftp://shop.test/")),
      "UnsupportedProtocol",
      "Only HTTP and HTTPS egress is supported for shop.test.",
    ],
    [
      () => assertEgressUrlAllowed(new URL("data:,a")),
      "UnsupportedProtocol",
      "Only HTTP and HTTPS egress is supported for the requested destination.",
    ],
    [
      () => assertEgressUrlAllowed(new URL("https://a:b@shop.test/")),
      "InvalidRequest",
      "Credentials in request URLs are not allowed.",
    ],
  ])("refuses an invalid request, and says why (case %#)", (refused, reason, message) => {
    expect(refused).toThrow(
      expect.objectContaining({ _tag: "DcpHostFetchRejectedError", reason, message }),
    );
  });
});

it("collects each secret of a request once, in the order of use", () => {
  const used = collectSecretReferences(
    request({
      body: { _tag: "TextBody", value: template(secret("body"), secret("key")) },
      query: [{ name: "k", value: template(secret("key")) }],
      headers: [
        {
          _tag: "BasicAuthorization",
          username: reference("user"),
          password: reference("password"),
        },
        { _tag: "TemplateHeader", name: "X-User", value: template(secret("user")) },
      ],
    }),
  );
  // The names come from the headers, then the query, then the body, although the request lists its
  // body first. The second uses of "user" and "key" add nothing.
  expect(used.map(({ name }) => name)).toEqual(["user", "password", "key", "body"]);
});

describe("redirects of a plugin's request", () => {
  const body = { _tag: "TextBody", value: template(text("a")) };
  const query = [{ name: "k", value: template(secret("key")) }];
  const response = (status: number, location?: string) => ({
    status,
    statusText: "",
    headers: location === undefined ? [] : [["Location", location] as const],
    bodyText: "",
    url: "https://shop.test/a/b?x=1",
    redirected: false,
  });

  // Relative locations are resolved against the response's URL: "../c" seen from /a/b leads to /c
  // without the old query, and "//other.test/" keeps only the scheme. A 304 is not followed even
  // with a location. Without a location, even a request that forbids redirects gets undefined
  // instead of an error, since the location is checked first.
  it.each([
    { status: 301, location: "../c", next: "https://shop.test/c" },
    { status: 308, location: "//other.test/", next: "https://other.test/" },
    { status: 304, location: "/c", next: undefined },
    { status: 302, location: undefined, redirect: "error", next: undefined },
    { status: 302, location: "/c", redirect: "manual", next: undefined },
  ])(
    "follows the status $status with the location $location to $next",
    ({ status, location, redirect, next }) => {
      const asked = request(redirect ? { redirect } : {});
      expect(resolveHostFetchRedirect(response(status, location), asked)?.href).toBe(next);
    },
  );

  // A 302 turns only a POST into a GET, and the method is compared in capitals, so "post" counts
  // too. A 303 does so for any method. After a 307, a GET keeps its body.
  it.each([
    { status: 302, method: "post", next: { method: "GET" } },
    { status: 303, method: "PUT", next: { method: "GET" } },
    { status: 307, method: "GET", next: { method: "GET", body } },
  ])(
    "continues a $method request after the status $status with $next",
    ({ status, method, next }) => {
      const rewritten = rewriteRequestForRedirect(request({ method, body, query }), status);
      // The query is gone in every case, but the URL is still the old one, because rewriting does
      // not insert the redirect's target.
      expect(rewritten).toEqual({ url: "https://shop.test/a?x=1", ...next });
    },
  );

  it("refuses a redirect if the request forbids it or its body would be sent again", () => {
    expect(() =>
      resolveHostFetchRedirect(response(302, "/c"), request({ redirect: "error" })),
    ).toThrow("The request does not permit redirects.");
    // A 307 keeps the method, so following it would send the body a second time. Without a body,
    // the same request would pass.
    expect(() => rewriteRequestForRedirect(request({ method: "post", body }), 307)).toThrow(
      "Cannot securely replay a POST request body across a redirect.",
    );
  });
});

// JSON.stringify leaves out the message of an ordinary Error, because that property is not
// enumerable. So the encoded form has to carry the message itself, which is checked before and
// after decoding.
it("the error for a missing approval keeps its message when it is sent to the sandbox", () => {
  const error = new DcpSecretHostApprovalRequiredError({ secretName: "key", host: "shop.test" });
  const sent: unknown = JSON.parse(
    JSON.stringify(Schema.encodeSync(DcpSecretHostApprovalRequiredError)(error)),
  );
  const received = Schema.decodeUnknownSync(DcpSecretHostApprovalRequiredError)(sent);
  expect(sent).toMatchObject({ message: error.message });
  expect(received.message).toBe("Approval is required before key can be sent to shop.test.");
});
