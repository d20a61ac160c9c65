/** The input of the source `local` of the connector `csv-file`, as the agent and the cloud may see it: without a path. */
import { isPlainRecord } from "../../base/untyped-values.ts";

export function isLocalCsvSource(connectorId: string, sourceKey: string): boolean {
  return connectorId === "csv-file" && sourceKey === "local";
}

/** Of `sourceInput`, which may be anything, only the options for reading the file are taken. */
export function localCsvSourceInput(source: {
  readonly localSourceRef: string;
  readonly sourceInput: unknown;
  readonly localInput: { readonly displayName: string; readonly hasHeaders: boolean };
}) {
  const { localSourceRef, localInput } = source;
  const given = isPlainRecord(source.sourceInput) ? source.sourceInput : {};
  const { hasHeaders, columnNames: names } = given;
  const columnNames = Array.isArray(names) ? names.flatMap((name) => nonEmptyText(name) ?? []) : [];
  const delimiter = nonEmptyText(given["delimiter"]);
  return {
    localSourceRef,
    displayName: localInput.displayName,
    hasHeaders: typeof hasHeaders === "boolean" ? hasHeaders : localInput.hasHeaders,
    ...(columnNames.length > 0 && { columnNames }),
    ...(delimiter && { delimiter }),
  };
}

export function nonEmptyText(value: unknown): string | undefined {
  return (typeof value === "string" && value.trim()) || undefined;
}
