import { Effect, Schema } from "effect";
import { defineMutator } from "../framework/define-mutator.ts";
import { runMutatorBody, tryMutatorStep } from "../framework/effectful-bodies.ts";
import { anyValue, text, timestamp } from "../framework/fields.ts";
import { requireOwner } from "../guards/user-preferences.ts";

export const userPreferences = {
  updateSettings: defineMutator(
    Schema.Struct({ id: text, settings: anyValue, isCreate: Schema.Boolean, timestamp }),
    runMutatorBody("zero-mutators.userPreferences.updateSettings", ({ tx, args, ctx }) =>
      Effect.gen(function* () {
        const row = { id: args.id, settings: args.settings, updatedAt: args.timestamp };
        if (args.isCreate) {
          return yield* tryMutatorStep("Failed to create user preferences", () =>
            tx.mutate.userPreferences.insert({
              ...row,
              organizationId: ctx.orgId,
              userId: ctx.userId,
              createdAt: args.timestamp,
            }),
          );
        }
        if (tx.location === "server") {
          yield* requireOwner(args.id);
        }
        yield* tryMutatorStep("Failed to update user preferences", () =>
          tx.mutate.userPreferences.update(row),
        );
      }),
    ),
  ),
};
