/** Creates the schemas of tabular results: from declared columns, or inferred from rows. */
import type { DcpSchemaField, DcpTabularSchema } from "../contract/source-definition.ts";
import type { DcpFieldType } from "../contract/vocabularies.ts";

/** All columns are nullable, except for the primary key `id`. */
export function declaredSchemaWithId(
  fields: ReadonlyArray<Omit<DcpSchemaField, "nullable">>,
): DcpTabularSchema {
  return {
    fields: fields.map(({ name, type, description, displayFormat }) => ({
      name,
      type,
      nullable: name !== "id",
      ...(displayFormat && { displayFormat }),
      ...(description !== undefined && { description }),
    })),
    primaryKey: ["id"],
  };
}

/** The first value of a column that is not null decides its type. Later values do not change it. */
export function inferTabularSchema(
  rows: Iterable<Readonly<Record<string, unknown>>>,
  options: { readonly inferTemporalStrings?: boolean } = {},
): DcpTabularSchema {
  const types = new Map<string, DcpFieldType>();
  for (const row of rows) {
    for (const name of Object.keys(row)) {
      if ((types.get(name) ?? "unknown") === "unknown") {
        types.set(name, typeOfValue(row[name], options.inferTemporalStrings ?? false));
      }
    }
  }
  return { fields: Array.from(types, ([name, type]) => ({ name, type, nullable: true })) };
}

/** Turns a vendor's field name into a column name: "Deal Stage (ID)" becomes "deal_stage_id". */
export function toSnakeCase(name: string): string {
  return name
    .replace(/(?<=\p{Lu})(?=\p{Lu}\p{Ll})/gu, "_")
    .replace(/(?<=[\p{Ll}\p{N}])(?=\p{Lu})/gu, "_")
    .replace(/[^\p{L}\p{N}]+/gu, "_")
    .replace(/^_|_$/g, "")
    .toLowerCase();
}

function typeOfValue(value: unknown, inferTemporalStrings: boolean): DcpFieldType {
  switch (typeof value) {
    case "number":
      return Number.isInteger(value) ? "integer" : "number";
    case "boolean":
      return "boolean";
    case "string":
      return inferTemporalStrings ? typeOfText(value) : "string";
    case "object":
      return value === null ? "unknown" : "json";
    default:
      return "unknown";
  }
}

function typeOfText(text: string): DcpFieldType {
  if (/^\d{4}-\d{2}-\d{2}$/.test(text)) return "date";
  return /t\d{2}:\d{2}/i.test(text) && !Number.isNaN(Date.parse(text)) ? "timestamp" : "string";
}
