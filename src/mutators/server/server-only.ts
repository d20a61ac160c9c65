import {
  type MutatorTx,
  type ServerTx,
  ZeroMutatorExecutionError,
} from "../../shared/mutator-environment.ts";

/** For a replacement that says in its own words that it cannot run in a client. */
export function serverOnly(tx: MutatorTx, what: string): ServerTx {
  if (tx.location === "client") {
    throw new ZeroMutatorExecutionError({ message: `${what} requires a server transaction` });
  }
  return tx;
}
