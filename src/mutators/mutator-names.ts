import { clientMutatorDefinitions } from "./client-mutator-registry.ts";

type Definitions = typeof clientMutatorDefinitions;
export type MutatorName = {
  [Namespace in keyof Definitions]: `${Namespace}.${keyof Definitions[Namespace] & string}`;
}[keyof Definitions];

/** Maps each full name to itself, so that code can name a mutator through a constant. */
export const mutatorNames = Object.fromEntries(
  Object.entries(clientMutatorDefinitions)
    .flatMap(([namespace, mutators]) =>
      Object.keys(mutators).map((operation) => `${namespace}.${operation}`),
    )
    .map((name) => [name, name]),
) as { readonly [Name in MutatorName]: Name };
