/**
 * Creates the fingerprint of an authored source, which is described in JSON and not written as
 * code. While the fingerprint stays the same, earlier results can be used again. It can contain the
 * value of a header that changes with the data, such as `etag`. A HEAD request fetches this header.
 */
import { canonicalJson } from "../contract/canonical-json.ts";
import type { DcpFingerprint } from "../contract/fingerprint.ts";
import type { DcpCachePolicy } from "../contract/source-definition.ts";
import { ttlFingerprint } from "../kit/ttl-fingerprint.ts";
import type { JsonObject } from "./json-object.ts";
import { type AuthoredSourceContext, sendAuthoredRequest } from "./requests.ts";
import { DcpAuthoredRuntimeError } from "./runtime-errors.ts";
import type { DcpAuthoredFreshness, DcpAuthoredSourceSpec } from "./source-spec.ts";
import { renderAuthoredTemplate } from "./templates.ts";

type HeaderFreshness = Extract<DcpAuthoredFreshness, { readonly header?: string | undefined }>;

const DEFAULT_HEADERS = {
  etag: "etag",
  last_modified: "last-modified",
  object_version: "x-amz-version-id",
} as const;

export function authoredCachePolicy(freshness: DcpAuthoredFreshness): DcpCachePolicy {
  switch (freshness.type) {
    case "no_cache":
      return { cacheable: false, defaultStrength: "none" };
    case "ttl":
      return { cacheable: true, defaultStrength: "ttl", ttlSeconds: freshness.ttlSeconds };
    case "object_version":
      return { cacheable: true, defaultStrength: "strong" };
    default:
      return { cacheable: true, defaultStrength: "weak" };
  }
}

export async function fingerprintAuthoredSource(
  spec: DcpAuthoredSourceSpec,
  input: JsonObject,
  context: AuthoredSourceContext,
): Promise<DcpFingerprint> {
  const { freshness } = spec;
  const keyParts = [`source:${spec.sourceKey}`, `input:${canonicalJson(input)}`];
  const observedAt = context.now.toISOString();
  switch (freshness.type) {
    case "ttl":
      return ttlFingerprint({ keyParts, now: context.now, ttlSeconds: freshness.ttlSeconds });
    case "no_cache":
      return { keyParts, strength: "none", observedAt };
    case "weak": {
      const own = freshness.keyParts.map((template) => renderAuthoredTemplate(template, { input }));
      // A part is empty if its input is missing. Fingerprints allow no empty parts, so drop them.
      return { keyParts: [...keyParts, ...own.filter(Boolean)], strength: "weak", observedAt };
    }
    default: {
      const { header, value } = await probeFreshnessHeader(spec, freshness, input, context);
      return {
        keyParts: [...keyParts, `${header}:${value}`],
        strength: freshness.type === "object_version" ? "strong" : "weak",
        observedAt,
        diagnostics: { strategy: freshness.type, header },
      };
    }
  }
}

async function probeFreshnessHeader(
  spec: DcpAuthoredSourceSpec,
  freshness: HeaderFreshness,
  input: JsonObject,
  context: AuthoredSourceContext,
): Promise<{ readonly header: string; readonly value: string }> {
  const header = (freshness.header ?? DEFAULT_HEADERS[freshness.type]).toLowerCase();
  const { headers } = await sendAuthoredRequest(spec, context, { input, page: {}, method: "HEAD" });
  const value = headers.get(header);
  if (value) return { header, value };
  throw new DcpAuthoredRuntimeError({ message: `Freshness response did not include ${header}` });
}
