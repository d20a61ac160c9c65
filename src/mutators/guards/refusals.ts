/** The fields and details that errors of several guards share. */
import { Schema } from "effect";
import { authorizationDeniedDetails } from "../../shared/mutator-environment.ts";
import type { AuthorityDecision } from "../../shared/permissions.ts";

/**
 * Set on errors that mean a missing permission. Without it, the same error means an invalid row.
 */
export const authorizationDenied = Schema.optional(Schema.Boolean);

export function flaggedDetails(error: {
  readonly _tag: string;
  readonly authorizationDenied?: boolean | undefined;
}) {
  return error.authorizationDenied ? authorizationDeniedDetails(error._tag) : { name: error._tag };
}

/** The fields of an error that reports an `AuthorityDecision`. */
export const decisionFields = {
  message: Schema.String,
  reason: Schema.Literal("not_found", "forbidden", "state_conflict"),
  requiredAuthority: Schema.optional(Schema.Array(Schema.String)),
  resolvedAuthority: Schema.optional(Schema.Array(Schema.String)),
};

export function refusalOf({ denial, requiredAuthority, resolvedAuthority }: AuthorityDecision) {
  const reason = denial === "state_conflict" ? denial : "forbidden";
  return { reason, requiredAuthority, resolvedAuthority } as const;
}
