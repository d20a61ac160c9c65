import { Schema } from "effect";
import { OnboardingSetupStep } from "../../shared/onboarding-steps.ts";
import { defineMutator } from "../framework/define-mutator.ts";

export const setupGuide = {
  markStep: defineMutator(
    Schema.Struct({ key: Schema.Enums(OnboardingSetupStep), completed: Schema.Boolean }),
    ({ tx, args, ctx }) =>
      tx.mutate.appStatuses.upsert({
        organizationId: ctx.orgId,
        key: args.key,
        value: args.completed,
      }),
  ),
};
