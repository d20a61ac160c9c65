/** Separates the tables that a warehouse query only waits for from the inputs that it uses. */
import { isPlainRecord } from "../../base/untyped-values.ts";
import { isNodeInput, paramMappingOf } from "./node-spec.ts";

/**
 * Moves the plain data inputs of a query on the organisation's warehouse to `dependsOn`. Inputs
 * that fill parameters or that the SQL references as tables stay. The order of the spec's keys does
 * not change, because the spec's content hash depends on it.
 */
export function normalizeWarehouseQueryDependencies<Spec>(spec: Spec): Spec {
  if (
    !isPlainRecord(spec) ||
    spec["kind"] !== "warehouse_query" ||
    spec["engine"] !== "warehouse"
  ) {
    return spec;
  }
  const code = typeof spec["code"] === "string" ? spec["code"] : "";
  const inputs: unknown[] = Array.isArray(spec["inputs"]) ? spec["inputs"] : [];
  const dependsOn = spec["dependsOn"] ?? undefined;
  if (dependsOn !== undefined && !Array.isArray(dependsOn)) {
    return { ...spec, inputs };
  }
  const [staying, moved]: [unknown[], string[]] = [[], []];
  for (const input of inputs) {
    if (isNodeInput(input) && input.role === "data" && !isUsed(input, code)) {
      moved.push(input.nodeId);
    } else {
      staying.push(input);
    }
  }
  // Repeated ids are removed only if the spec already had a list. Content hashes depend on this.
  const merged = dependsOn ? withoutRepeatedTexts([...dependsOn, ...moved]) : moved;
  const normalized: Record<string, unknown> = { ...spec, inputs: staying, dependsOn: merged };
  if (merged.length === 0) {
    delete normalized["dependsOn"];
  }
  return normalized as Spec;
}

function withoutRepeatedTexts(ids: readonly unknown[]): unknown[] {
  return ids.filter((id, index) => typeof id !== "string" || ids.indexOf(id) === index);
}

function isUsed(input: { nodeId: string; paramMapping?: unknown }, code: string): boolean {
  const reference = String.raw`\{outputTableName:\s*${RegExp.escape(input.nodeId)}\s*\}`;
  return paramMappingOf(input) !== undefined || new RegExp(reference, "i").test(code);
}
