import {
  type MutatorTx,
  type ServerTx,
  ZeroMutatorExecutionError,
} from "../../shared/mutator-environment.ts";

/** Returns the server's transaction. In a client, fails with a message that begins with `what`. */
export function serverOnly(tx: MutatorTx, what: string): ServerTx {
  if (tx.location === "client") {
    throw new ZeroMutatorExecutionError({ message: `${what} requires a server transaction` });
  }
  return tx;
}
