import { expect, it } from "vitest";
import {
  isAutomationScriptSource,
  isDcpLocalConnection,
  warehouseEngineConfigId,
} from "./node-connections.ts";

it("finds a connector plugin's local connection in either place", () => {
  expect(isDcpLocalConnection({ type: "local", source: "dcp" })).toBe(true);
  expect(isDcpLocalConnection({ type: "local", typeConfig: { source: "dcp" } })).toBe(true);
  expect(isDcpLocalConnection({ type: "local", typeConfig: null })).toBe(false);
  expect(isDcpLocalConnection({ type: "snowflake", typeConfig: { source: "dcp" } })).toBe(false);
});

it("reads what a stored spec runs on", () => {
  const warehouse = { engine: "warehouse", analyticalDatabaseConfigId: "c1" };
  expect(warehouseEngineConfigId(warehouse)).toBe("c1");
  expect(warehouseEngineConfigId({ ...warehouse, engine: "duckdb" })).toBeUndefined();
  expect(warehouseEngineConfigId(null)).toBeUndefined();
  const script = { kind: "external_source", connectorId: "automation-script" };
  expect(isAutomationScriptSource(script)).toBe(true);
  expect(isAutomationScriptSource({ ...script, connectorId: "csv-file" })).toBe(false);
});
