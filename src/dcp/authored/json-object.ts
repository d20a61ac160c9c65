/** Reading JSON of unknown shape. Names that every object inherits count as absent. */

export type JsonObject = Readonly<Record<string, unknown>>;

export function ownMember(object: JsonObject, name: string): unknown {
  return Object.hasOwn(object, name) ? object[name] : undefined;
}
