/** Finds the catalogue entry that a table name refers to, and the fields of that entry. */
import type {
  DatasetCatalog,
  DatasetCatalogEntry,
  DatasetJoin,
} from "../../sql/dataset-catalog.ts";
import {
  findSystemView,
  isSystemTable,
  SYSTEM_DATABASE_ID,
} from "../../sql/system-catalogs/system-catalog.ts";
import { sameName } from "../syntax-tree.ts";

export interface CatalogTable {
  readonly key: string;
  readonly entry: DatasetCatalogEntry;
}

/**
 * The catalogue during one analysis. Each index is built when it is first needed, and is not kept
 * for the next analysis, because the caller may change the catalogue in between.
 */
export class CatalogTables {
  readonly entries: DatasetCatalog;
  readonly dialect: string | undefined;
  readonly #unresolvedTables: ReadonlyMap<string, string> | undefined;
  #keysByLowerCase: Map<string, string[]> | undefined;
  #joins: DatasetJoin[] | undefined;

  constructor(
    entries: DatasetCatalog,
    dialect: string | undefined,
    unresolvedTables?: ReadonlyMap<string, string>,
  ) {
    this.entries = entries;
    this.dialect = dialect;
    this.#unresolvedTables = unresolvedTables;
  }

  find(name: string): CatalogTable | undefined {
    const key = this.#resolveCatalogTableName(name);
    const entry = key === undefined ? undefined : this.entries.get(key);
    return key === undefined || entry === undefined ? undefined : { key, entry };
  }

  /** The warning that the caller has given for a table that it could not look up. */
  unresolvedTableMessage(table: {
    readonly name: string;
    readonly db?: string | undefined;
    readonly catalog?: string | undefined;
  }): string | undefined {
    const lookUp = (...parts: (string | undefined)[]) =>
      this.#unresolvedTables?.get(parts.filter(Boolean).join(".").toLowerCase());
    return lookUp(table.catalog, table.db, table.name) ?? lookUp(table.db, table.name);
  }

  isSystemTable(name: string, dataset: CatalogTable | undefined): boolean {
    return dataset
      ? dataset.entry.databaseId === SYSTEM_DATABASE_ID
      : isSystemTable(name, this.dialect);
  }

  /** All joins that are documented anywhere in the catalogue. */
  documentedJoins(): readonly DatasetJoin[] {
    if (this.#joins) return this.#joins;
    this.#joins = [];
    for (const { joins } of this.entries.values()) this.#joins.push(...Object.values(joins ?? {}));
    return this.#joins;
  }

  #resolveCatalogTableName(name: string): string | undefined {
    if (this.entries.has(name)) return name;
    return this.#resolveByDialect(name) ?? findSystemView(name, this.entries);
  }

  #resolveByDialect(name: string): string | undefined {
    const parts = name.split(".");
    const withoutFirst = () => (parts.length === 3 ? this.#keysLike(parts.slice(1).join(".")) : []);
    if (this.dialect === "snowflake") return withoutFirst()[0];
    if (this.dialect !== "bigquery") return undefined;
    const bare = this.#keysLike(parts.at(-1)!);
    return (
      this.#keysLike(name)[0] ?? withoutFirst().at(-1) ?? (bare.length === 1 ? bare[0] : undefined)
    );
  }

  #keysLike(name: string): readonly string[] {
    this.#keysByLowerCase ??= Map.groupBy(this.entries.keys(), (key) => key.toLowerCase());
    return this.#keysByLowerCase.get(name.toLowerCase()) ?? [];
  }
}

export const physicalColumnsOf = (entry: DatasetCatalogEntry) => entry.columnSchema ?? [];

export function findPhysicalColumn(entry: DatasetCatalogEntry, name: string) {
  return findByName(physicalColumnsOf(entry), name);
}

/** The declared type of a column, a dimension or a measure. */
export function catalogFieldType(entry: DatasetCatalogEntry, name: string): string | undefined {
  return (
    findPhysicalColumn(entry, name)?.type ||
    findByName(Object.values(entry.dimensions ?? {}), name)?.type ||
    findByName(Object.values(entry.measures ?? {}), name)?.type ||
    undefined
  );
}

/** Looks only at own properties, so that a column named `constructor` finds no function. */
export function fieldUnderKey<Field>(
  fields: Readonly<Record<string, Field>> | undefined,
  key: string,
): Field | undefined {
  return fields && Object.hasOwn(fields, key) ? fields[key] : undefined;
}

export function findByName<Named extends { readonly name: string }>(
  all: readonly Named[],
  name: string,
): Named | undefined {
  return all.find((named) => sameName(named.name, name));
}
