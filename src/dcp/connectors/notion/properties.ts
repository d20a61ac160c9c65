/**
 * Converts the properties of a Notion page to cells. A property's value is in its member that is
 * named like its type.
 */
import { stringOrNull } from "../../../base/untyped-values.ts";
import type { DcpFieldType } from "../../contract/vocabularies.ts";
import { flag, valueAt } from "../frame/columns.ts";

/**
 * Decides from the type's name alone, since the columns are laid out before any value is read.
 * Types not listed become strings.
 */
export function columnTypeOf(propertyType: string): DcpFieldType {
  if (["number", "formula", "rollup"].includes(propertyType)) return "number";
  if (["date", "created_time", "last_edited_time"].includes(propertyType)) return "timestamp";
  return propertyType === "checkbox" ? "boolean" : "string";
}

/**
 * Looks up the member and converts it by type, e.g. `{ type: "url", url: "x" }` gives "x". A type
 * without a case gives null, so an unfamiliar property does not stop the run.
 */
export function cellOf(property: { readonly type: string }): unknown {
  const value = valueAt(property, property.type);
  // Undefined for anything but an array, which lets the `list?.` chains below end in null.
  const list: readonly unknown[] | undefined = Array.isArray(value) ? value : undefined;
  switch (property.type) {
    case "title":
    case "rich_text":
      return list?.map((piece) => textAt(piece, "plain_text") ?? "").join("") ?? null;
    case "number":
      return typeof value === "number" ? value : null;
    case "checkbox":
      return flag.read(value);
    case "select":
    case "status":
      return textAt(value, "name");
    // No options give an empty string here, whereas empty people, files and relations give null.
    case "multi_select":
      return list ? joined(list.map((option) => textAt(option, "name"))) : null;
    case "date":
      return textAt(value, "start");
    case "created_time":
    case "last_edited_time":
    case "url":
    case "email":
    case "phone_number":
      return stringOrNull(value);
    case "people":
      return list?.length ? joined(list.map((person) => userOf(person) ?? "Unknown")) : null;
    case "created_by":
    case "last_edited_by":
      return userOf(value);
    case "formula":
      return computedValue(value, ["string", "number", "boolean", "date"]);
    case "rollup":
      return computedValue(value, ["number", "date", "array"]);
    case "files":
      return list?.length ? joined(list.map(fileOf)) : null;
    case "relation":
      return list?.length ? joined(list.map((page) => textAt(page, "id"))) : null;
    case "unique_id":
      return uniqueIdOf(value);
    default:
      return null;
  }
}

/**
 * Formulas and rollups wrap their result once more: `{ type: "string", string: "yes" }` gives
 * "yes".
 */
function computedValue(result: unknown, knownTypes: readonly string[]): unknown {
  const type = textAt(result, "type") ?? "";
  if (!knownTypes.includes(type)) return null;
  const value = valueAt(result, type);
  if (type === "date") return textAt(value, "start");
  if (type === "array") return Array.isArray(value) ? value.length : null;
  // Works because the remaining type names are also results of `typeof`. Dates and arrays are not,
  // so they have to be handled above.
  return typeof value === type ? value : null;
}

function userOf(user: unknown): string | null {
  return textAt(user, "person", "email") ?? textAt(user, "name");
}

function fileOf(file: unknown): string | null {
  return textAt(file, "external", "url") ?? textAt(file, "file", "url") ?? textAt(file, "name");
}

function uniqueIdOf(id: unknown): string | null {
  const number = valueAt(id, "number");
  const prefix = textAt(id, "prefix");
  // Tests the type rather than truthiness, so the number 0 is kept.
  if (typeof number !== "number") return null;
  return prefix ? `${prefix}-${number}` : String(number);
}

/**
 * Drops nulls and empty texts, so "a", "" and "b" give "a, b" without a stray comma.
 */
function joined(texts: ReadonlyArray<string | null>): string {
  return texts.filter(Boolean).join(", ");
}

function textAt(record: unknown, ...path: string[]): string | null {
  return stringOrNull(valueAt(record, ...path));
}
