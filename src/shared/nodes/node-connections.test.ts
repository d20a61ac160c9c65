/*
 * Checks the functions that classify stored connections and node specs by their fields, including
 * inputs that are null or of another type.
 */
import { expect, it } from "vitest";
import {
  isAutomationScriptSource,
  isDcpLocalConnection,
  warehouseEngineConfigId,
} from "./node-connections.ts";

it("recognises a connector plugin's local connection by either of two fields", () => {
  expect(isDcpLocalConnection({ type: "local", source: "dcp" })).toBe(true);
  expect(isDcpLocalConnection({ type: "local", typeConfig: { source: "dcp" } })).toBe(true);
  expect(isDcpLocalConnection({ type: "local", typeConfig: null })).toBe(false);
  // The source `dcp` counts only together with the type `local`.
  expect(isDcpLocalConnection({ type: "snowflake", typeConfig: { source: "dcp" } })).toBe(false);
});

it("reads the warehouse connection and the automation-script connector of a stored spec", () => {
  const warehouse = { engine: "warehouse", analyticalDatabaseConfigId: "c1" };
  expect(warehouseEngineConfigId(warehouse)).toBe("c1");
  // A config id in a spec with another engine is ignored, and a null spec gives undefined, not an
  // error.
  expect(warehouseEngineConfigId({ ...warehouse, engine: "duckdb" })).toBeUndefined();
  expect(warehouseEngineConfigId(null)).toBeUndefined();
  const script = { kind: "external_source", connectorId: "automation-script" };
  expect(isAutomationScriptSource(script)).toBe(true);
  expect(isAutomationScriptSource({ ...script, connectorId: "csv-file" })).toBe(false);
});
