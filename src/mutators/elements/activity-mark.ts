import { Effect } from "effect";
import { artifactElementDocActivityUpsert } from "../../shared/elements/doc-activity.ts";
import { type MutatorContext, requireServerTransaction } from "../../shared/mutator-environment.ts";
import { inSavepoint, query } from "../framework/statements.ts";

/**
 * Records on the server that the user has edited the document. A failure here is only logged, and
 * the edit is stored all the same.
 */
export const markDocEdited = Effect.fn("zero-mutators.artifactElements.markDocEdited")(function* (
  { orgId, userId }: MutatorContext,
  docId: string,
) {
  const tx = yield* requireServerTransaction();
  const { text, params } = artifactElementDocActivityUpsert({
    docId,
    orgId,
    authorId: userId,
    isAiEdit: false,
  });
  yield* Effect.tryPromise(() => inSavepoint(tx, () => query(tx, text, params))).pipe(
    Effect.catchAll(({ cause }) =>
      Effect.logWarning("artifact element activity mark failed", { cause, docId }),
    ),
  );
});
