/** Decides which inputs a node keeps when its SQL is edited. */
import { type NodeInput, isNodeInput, paramMappingOf } from "./node-spec.ts";
import { IDENTIFIER_PLACEHOLDER } from "./placeholders.ts";

/** The names in `{outputTableName:NAME}`, each once, in the order in which they appear. */
export function outputTableNameReferences(sql: string): string[] {
  // No reference can end after the last brace. Without this cut, each unclosed reference would be
  // searched to the end of the text.
  const closed = sql.slice(0, sql.lastIndexOf("}") + 1);
  const names = Array.from(closed.matchAll(/\{outputTableName:([^}]*)\}/g), ([, name]) =>
    name!.trim(),
  );
  return [...new Set(names)].filter((name) => name !== "");
}

export function sqlHasPlaceholder(sql: string, name: string): boolean {
  return new RegExp(String.raw`\{\{\s*['"]?${RegExp.escape(name)}['"]?\s*\}\}`).test(sql);
}

export function sqlIdentifierPlaceholderNames(sql: string | null | undefined): Set<string> {
  return new Set(Array.from((sql ?? "").matchAll(IDENTIFIER_PLACEHOLDER), ([, name]) => name!));
}

/**
 * Returns the inputs that the new SQL still uses. Nodes that the SQL references as tables are left
 * out, because the caller adds them again as data inputs.
 */
export function inputsRetainedAfterSqlEdit(edit: {
  readonly sql: string;
  readonly currentSql: string | null | undefined;
  readonly currentInputs: unknown;
  readonly autoDetectedNodeIds?: Iterable<string> | undefined;
}): NodeInput[] {
  const { sql, currentInputs } = edit;
  if (!Array.isArray(currentInputs)) {
    return [];
  }
  const tableNodeIds = new Set(edit.autoDetectedNodeIds);
  const sharesPlaceholder = !sqlIdentifierPlaceholderNames(edit.currentSql).isDisjointFrom(
    sqlIdentifierPlaceholderNames(sql),
  );
  return currentInputs.filter(isNodeInput).filter((input) => {
    if (tableNodeIds.has(input.nodeId)) {
      return false;
    }
    const paramMapping = paramMappingOf(input);
    if (paramMapping) {
      return Object.keys(paramMapping).some((name) => sqlHasPlaceholder(sql, name));
    }
    return typeof input.alias === "string"
      ? sqlHasPlaceholder(sql, input.alias)
      : sharesPlaceholder;
  });
}
