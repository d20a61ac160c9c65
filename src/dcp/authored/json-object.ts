/** Reads JSON objects of unknown structure. Inherited properties count as missing. */

export type JsonObject = Readonly<Record<string, unknown>>;

export function ownMember(object: JsonObject, name: string): unknown {
  return Object.hasOwn(object, name) ? object[name] : undefined;
}
