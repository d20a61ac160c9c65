import { describe, expect, it } from "vitest";
import { redactAuditText, sanitizeAuditEvent } from "./audit-redaction.ts";

const opaque = "abcdefgh12345678";
const digest = "0123456789abcdef".repeat(4);

describe("redactAuditText", () => {
  it.each([
    [
      `See https://anna:pw@shop.test/v1/${opaque}/orders?day=1&day=2#top.`,
      "See https://shop.test/v1/%3Credacted%3E/orders?day=%3Credacted%3E",
    ],
    ["https://[", "<redacted:url>"],
    ["https://shop.test/%zz/api%5Fkey/x", "https://shop.test/%3Credacted%3E/%3Credacted%3E/x"],
    ["Sent Bearer abc to x, token=abc; done", "Sent <redacted> to x, <redacted>; done"],
    [
      "Read /Users/anna/a.txt, C:\\Users\\anna\\a.txt and /usr/lib",
      "Read <redacted:path>, <redacted:path> and /usr/lib",
    ],
    [digest, digest],
    ["a".repeat(24), "<redacted:encoded>"],
    ["a".repeat(23), "a".repeat(23)],
  ])("removes only private data from the text %s", (text, redacted) => {
    expect(redactAuditText(text)).toBe(redacted);
  });
});

it("an audit event keeps only allowed fields, redacted and in a fixed order", () => {
  const long = "some_field_name_of_a_plugin";
  const event = sanitizeAuditEvent({
    reason: `Denied for /home/anna/x`,
    pluginId: long,
    previewToken: digest,
    destinationHost: "shop.test",
    details: {
      reason: long,
      errorClass: long,
      bundleSha256: digest,
      schemaDiagnostics: [{ cookies: 1, field: long, count: 2 }],
      pinnedVersion: "1.0.0",
    },
  });
  expect(JSON.stringify(event)).toBe(
    JSON.stringify({
      details: {
        bundleSha256: digest,
        errorClass: long,
        reason: "<redacted:encoded>",
        schemaDiagnostics: [{ cookies: "<redacted>", field: "<redacted:encoded>", count: 2 }],
      },
      pluginId: long,
      previewToken: "<redacted>",
      reason: "Denied for <redacted:path>",
    }),
  );
  expect(JSON.stringify(sanitizeAuditEvent({ details: { pinnedVersion: "1" } }))).toBe("{}");
  expect(sanitizeAuditEvent({ details: "text" })).toEqual({});
});
