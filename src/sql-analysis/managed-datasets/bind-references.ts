/**
 * Finds the managed datasets that a parsed query refers to by id, address or name. The agent's own
 * tables take precedence over names. An ambiguous reference is an error, which says how to write it
 * instead.
 */
import { Data } from "effect";
import type { ManagedSqlAddress } from "../../agent-rpc/records/managed-datasets.ts";
import {
  aliasOf,
  child,
  children,
  hasAny,
  identifierName,
  type MaybeNode,
  type SqlAstNode,
  walkCarrying,
} from "../syntax-tree.ts";
import { ownPosition } from "../text-ranges.ts";

const CANONICAL_REFERENCE = /^dataset:([0-9a-f]{8}-(?:[0-9a-f]{4}-){3}[0-9a-f]{12})$/i;

export class ManagedDatasetReferenceError extends Data.TaggedError("ManagedDatasetReferenceError")<{
  readonly message: string;
}> {}

interface BoundDataset {
  readonly datasetId: string;
  readonly address?: ManagedSqlAddress | undefined;
}

export interface ManagedDatasetBinding extends BoundDataset {
  /** The reference as written in the SQL, without quotes. `start` and `end` are its offsets. */
  readonly name: string;
  readonly start: number;
  readonly end: number;
  readonly hasAlias: boolean;
  /** Whether the query refers to the dataset by its address, as in `crm.leads`. */
  readonly qualified: boolean;
}

export interface LocalNames {
  readonly localTables: readonly string[];
  readonly localRelations?:
    | readonly { readonly schema: string; readonly name: string }[]
    | undefined;
}

interface BindingInput extends LocalNames {
  readonly trees: readonly SqlAstNode[];
  readonly catalog: readonly (BoundDataset & { readonly name: string })[];
}

/** Returns one binding for each reference. Throws `ManagedDatasetReferenceError`. */
export function bindManagedDatasetsInSql(input: BindingInput): ManagedDatasetBinding[] {
  const names = indexNames(input);
  const bindings: ManagedDatasetBinding[] = [];
  const visit = (tree: MaybeNode, outer: ReadonlySet<string>): void =>
    walkCarrying(tree, outer, (node, inherited) => {
      // `cteScope` has already visited the CTEs in this clause.
      if (node.class === "With") return undefined;
      const scope = cteScope(node, inherited, visit);
      const binding = datasetReferenceOf(node, scope, names);
      if (binding) bindings.push(binding);
      return scope;
    });
  for (const tree of input.trees) visit(tree, new Set());
  return bindings;
}

export const quoteSqlName = (name: string) => `"${name.replaceAll('"', '""')}"`;

export const canonicalDatasetReference = (id: string) => quoteSqlName(`dataset:${id}`);

export const quotedAddress = ({ connection, dataset }: ManagedSqlAddress) =>
  `${quoteSqlName(connection)}.${quoteSqlName(dataset)}`;

type Names = ReturnType<typeof indexNames>;

/** All keys are in lower case. */
function indexNames({ catalog, localTables, localRelations = [] }: BindingInput) {
  const byName = new Map<string, Map<string, BoundDataset>>();
  const byAddress = new Map<string, BoundDataset>();
  const enter = (name: string, dataset: BoundDataset) => {
    const same = byName.get(name.toLowerCase()) ?? new Map<string, BoundDataset>();
    same.set(dataset.datasetId, { ...same.get(dataset.datasetId), ...dataset });
    byName.set(name.toLowerCase(), same);
  };
  for (const { datasetId, name, address } of catalog) {
    enter(name, { datasetId });
    if (address === undefined) continue;
    enter(address.dataset, { datasetId, address });
    byAddress.set(addressKey(address.connection, address.dataset), { datasetId, address });
  }
  return {
    byName,
    byAddress,
    localTables: new Set(localTables.map((name) => name.toLowerCase())),
    localRelations: new Set(localRelations.map(({ schema, name }) => addressKey(schema, name))),
  };
}

const addressKey = (connection: string, dataset: string) =>
  `${connection}\0${dataset}`.toLowerCase();

/**
 * Visits the CTEs of a query, and returns the names that the query can use. A CTE can refer to
 * those before it, and in a recursive WITH to all of them.
 */
function cteScope(
  query: SqlAstNode,
  outer: ReadonlySet<string>,
  visit: (body: MaybeNode, scope: ReadonlySet<string>) => void,
): ReadonlySet<string> {
  const clause = child(query, "with") ?? child(query, "with_");
  if (clause === undefined) return outer;
  const scope = new Set(outer);
  const add = (cte: SqlAstNode) => scope.add(aliasOf(cte)?.toLowerCase() ?? "");
  if (clause.args.recursive === true) children(clause).forEach(add);
  for (const cte of children(clause)) {
    visit(child(cte), scope);
    add(cte);
  }
  return scope;
}

function datasetReferenceOf(
  node: SqlAstNode,
  ctes: ReadonlySet<string>,
  names: Names,
): ManagedDatasetBinding | undefined {
  const table = tableReferenceOf(node);
  if (table === undefined) return undefined;
  const { name, connection } = table;
  const qualified = connection !== undefined;
  if (!qualified && ctes.has(name.toLowerCase())) return undefined;
  const dataset = qualified ? bindByAddress(connection, name, names) : bindByName(name, names);
  if (dataset === undefined) return undefined;
  return {
    ...dataset,
    name: qualified ? `${connection}.${name}` : name,
    start: relationPosition(child(node, qualified ? "db" : "this")).start,
    end: relationPosition(child(node)).end,
    hasAlias: hasAny(node, "alias"),
    qualified,
  };
}

function tableReferenceOf(node: SqlAstNode) {
  const isTable = node.class === "Table" && !hasAny(node, "catalog");
  const name = isTable ? identifierName(node.args.this) : undefined;
  return name ? { name, connection: identifierName(node.args.db) } : undefined;
}

function bindByAddress(connection: string, dataset: string, names: Names) {
  const key = addressKey(connection, dataset);
  if (names.byAddress.has(key) && names.localRelations.has(key)) {
    throw refusal(
      `Local relation ${quotedAddress({ connection, dataset })} collides with a managed dataset address. Rename the local relation.`,
    );
  }
  return names.byAddress.get(key);
}

function bindByName(name: string, names: Names): BoundDataset | undefined {
  const datasetId = CANONICAL_REFERENCE.exec(name)?.[1]?.toLowerCase();
  if (names.localTables.has(name.toLowerCase())) {
    if (datasetId === undefined) return undefined;
    throw refusal(
      `Local relation ${quoteSqlName(name)} collides with a canonical dataset reference. Rename the local relation.`,
    );
  }
  if (datasetId !== undefined) return { datasetId };
  const candidates = [...(names.byName.get(name.toLowerCase())?.values() ?? [])];
  if (candidates.length <= 1) return candidates[0];
  const references = candidates.map((candidate) => canonicalDatasetReference(candidate.datasetId));
  throw refusal(
    `Dataset name ${quoteSqlName(name)} is ambiguous. Use a qualified address or canonical reference: ${references.join(", ")}.`,
  );
}

function relationPosition(identifier: MaybeNode): { start: number; end: number } {
  const { start = -1, end = -1 } = ownPosition(identifier) ?? {};
  if ([start, end].every((offset) => Number.isInteger(offset) && offset >= 0))
    return { start, end };
  throw refusal("SQL parser omitted relation positions; refusing to guess dataset bindings.");
}

const refusal = (message: string) => new ManagedDatasetReferenceError({ message });
