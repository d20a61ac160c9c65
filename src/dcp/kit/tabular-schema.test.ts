import { describe, expect, it } from "vitest";
import { inferTabularSchema, toSnakeCase } from "./tabular-schema.ts";

describe("inferTabularSchema", () => {
  it.each([
    { values: [null, 3, 2.5], type: "integer" },
    { values: [2.5, 3], type: "number" },
    { values: [null], type: "unknown" },
    { values: [[1]], type: "json" },
    { values: ["2026-01-02"], type: "string" },
    { values: ["2026-01-02"], temporal: true, type: "date" },
    { values: ["2026-01-02T10:00:00Z"], temporal: true, type: "timestamp" },
    { values: ["2026-99-02T10:00:00Z"], temporal: true, type: "string" },
    { values: ["at10:00"], temporal: true, type: "string" },
  ])("infers the type $type from the values $values", ({ values, temporal = false, type }) => {
    const rows = values.map((a) => ({ a }));
    expect(inferTabularSchema(rows, { inferTemporalStrings: temporal })).toEqual({
      fields: [{ name: "a", type, nullable: true }],
    });
  });
});

describe("toSnakeCase", () => {
  it.each([
    ["HTTPServerError", "http_server_error"],
    ["Deal Stage (ID)", "deal_stage_id"],
    ["2FA enabled", "2_fa_enabled"],
    ["userId", "user_id"],
    ["ÜberGröße", "über_größe"],
  ])("turns the name %s into %s", (name, column) => {
    expect(toSnakeCase(name)).toBe(column);
  });
});
