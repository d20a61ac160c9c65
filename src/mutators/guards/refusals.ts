/** What the errors of the guards have in common. */
import { Schema } from "effect";
import { authorizationDeniedDetails } from "../../shared/mutator-environment.ts";
import type { AuthorityDecision } from "../../shared/permissions.ts";

/** For errors that stand both for a missing right and for a row that is wrong in itself. */
export const authorizationDenied = Schema.optional(Schema.Boolean);

export function flaggedDetails(error: {
  readonly _tag: string;
  readonly authorizationDenied?: boolean | undefined;
}) {
  return error.authorizationDenied ? authorizationDeniedDetails(error._tag) : { name: error._tag };
}

/** The fields of an error that passes on a decision. */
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
