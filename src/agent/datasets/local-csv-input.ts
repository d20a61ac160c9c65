/**
 * Builds the input for the `local` source of the `csv-file` connector. The agent and the cloud see
 * this input, so it contains no path.
 */
import type { DatasetSourceContext } from "../../agent-rpc/records/managed-datasets.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";

export function isLocalCsvSource(connectorId: string, sourceKey: string): boolean {
  return connectorId === "csv-file" && sourceKey === "local";
}

export function isLocalCsvDataset({ source }: Pick<DatasetSourceContext, "source">): boolean {
  return isLocalCsvSource(source.connectorId, source.sourceKey) && source.runner === "desktop";
}

/** `sourceInput` is not validated. Only the options for reading the file are taken from it. */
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
