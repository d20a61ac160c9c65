/**
 * Mutator bodies that are effects. Each runs in a tracing span, and its guards get the transaction
 * and the user from `ZeroMutatorEnvironment`.
 */
import { Effect, Schema } from "effect";
import { layerConsoleLogger } from "../../base/console-logger.ts";
import { runPromise } from "../../base/run-promise.ts";
import {
  type MutatorContext,
  type ServerTx,
  ZeroMutatorEnvironment,
  ZeroMutatorExecutionError,
  authorizationDeniedDetails,
  requireServerTransaction,
} from "../../shared/mutator-environment.ts";
import type { DecisionPermission } from "../../shared/permissions.ts";
import type { Mutation } from "./define-mutator.ts";

export type EffectfulBody<Args, E> = (
  mutation: Mutation<Args>,
) => Effect.Effect<unknown, E, ZeroMutatorEnvironment>;

export function runMutatorBody<Args, E>(spanName: string, body: EffectfulBody<Args, E>) {
  return async (mutation: Mutation<Args>): Promise<void> => {
    const { tx, ctx } = mutation;
    try {
      await runPromise(
        Effect.suspend(() => body(mutation)).pipe(
          Effect.withSpan(spanName),
          Effect.provideService(ZeroMutatorEnvironment, { tx, ctx }),
          Effect.provide(layerConsoleLogger),
        ),
      );
    } catch (cause) {
      throw cause instanceof Error
        ? cause
        : new ZeroMutatorExecutionError({ message: String(cause), cause });
    }
  };
}

export function permissionGatedMutator<Args, E>(
  permission: DecisionPermission,
  spanName: string,
  body: EffectfulBody<Args, E>,
) {
  return runMutatorBody(spanName, (mutation: Mutation<Args>) =>
    Effect.flatMap(requireOrgPermission(permission), () => body(mutation)),
  );
}

/** Also checks when the mutator runs in a client. The other guards check only on the server. */
export function requireOrgPermission(permission: DecisionPermission) {
  return Effect.flatMap(ZeroMutatorEnvironment, ({ ctx }) =>
    ctx.permissions.includes(permission)
      ? Effect.void
      : new ZeroMutatorPermissionError({
          permission,
          message: "You do not have permission to perform this action",
        }),
  );
}

export class ZeroMutatorPermissionError extends Schema.TaggedError<ZeroMutatorPermissionError>()(
  "ZeroMutatorPermissionError",
  { permission: Schema.String, message: Schema.String },
) {
  get details() {
    return authorizationDeniedDetails(this._tag);
  }
}

/** Runs a step. If the step fails, its error becomes the cause of an error with this message. */
export function tryMutatorStep<A>(message: string, step: () => Promise<A>) {
  return Effect.tryPromise({
    try: step,
    catch: (cause) => new ZeroMutatorExecutionError({ message, cause }),
  });
}

/**
 * Like `tryMutatorStep`, for a step that needs the server. Errors of the classes in `refusals` are
 * passed on unchanged.
 */
export function tryServerStep<A, Refusal extends Error = never>(
  message: string,
  step: (tx: ServerTx, ctx: MutatorContext) => Promise<A>,
  refusals: readonly (new (...args: any[]) => Refusal)[] = [],
) {
  const isRefusal = (cause: unknown): cause is Refusal =>
    refusals.some((type) => cause instanceof type);
  return Effect.gen(function* () {
    const tx = yield* requireServerTransaction();
    const { ctx } = yield* ZeroMutatorEnvironment;
    return yield* Effect.tryPromise({
      try: () => step(tx, ctx),
      catch: (cause) =>
        isRefusal(cause) ? cause : new ZeroMutatorExecutionError({ message, cause }),
    });
  });
}
