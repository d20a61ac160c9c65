/** Finds the rows in an API's answer, at the path that the source's specification names. */
import { isPlainRecord } from "../../base/untyped-values.ts";
import { canonicalJson } from "../contract/canonical-json.ts";
import { type JsonObject, ownMember } from "./json-object.ts";
import { DcpAuthoredRuntimeError } from "./runtime-errors.ts";
import type { DcpAuthoredSourceSpec } from "./source-spec.ts";

/**
 * Returns the value at a path such as `data.items.0.id`, which can also start with `$.`. Brackets
 * and wildcards are not supported.
 */
export function lookupResponsePath(value: unknown, path: string): unknown {
  const segments = path
    .replace(/^\$\.?/, "")
    .split(".")
    .filter(Boolean);
  return segments.reduce<unknown>((current, segment) => {
    if (Array.isArray(current)) return /^\d+$/.test(segment) ? current[Number(segment)] : undefined;
    return isPlainRecord(current) ? ownMember(current, segment) : undefined;
  }, value);
}

export function projectAuthoredRows(
  response: DcpAuthoredSourceSpec["response"],
  body: unknown,
): JsonObject[] {
  const { rowsPath, fields } = response;
  refuseReportedError(response, body);

  const rows = lookupResponsePath(body, rowsPath);
  if (!Array.isArray(rows)) {
    throw new DcpAuthoredRuntimeError({
      message: `Response rowsPath ${rowsPath} did not resolve to an array`,
    });
  }
  return rows.map((row: unknown, index) => {
    if (!isPlainRecord(row)) {
      throw new DcpAuthoredRuntimeError({ message: `Response row ${index} is not an object` });
    }
    return Object.fromEntries(
      fields
        ? fields.map(({ name, path }) => [name, lookupResponsePath(row, path) ?? null])
        : Object.entries(row),
    );
  });
}

function refuseReportedError(response: DcpAuthoredSourceSpec["response"], body: unknown): void {
  const { errorPath, errorMessagePath } = response;
  if (errorPath === undefined) return;
  const error = lookupResponsePath(body, errorPath) ?? false;
  if (error === false) return;

  const told = errorMessagePath === undefined ? error : lookupResponsePath(body, errorMessagePath);
  const text = typeof told === "string" ? told : canonicalJson(told ?? error);
  throw new DcpAuthoredRuntimeError({ message: `Source response reported an error: ${text}` });
}
