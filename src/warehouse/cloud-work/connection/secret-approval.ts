/**
 * Asks the cloud whether the user may decide which hosts get a plugin's secrets. Only
 * administrators of the organisation may.
 */
import { Schema } from "effect";
import { authorizeSecretHostApproval } from "./product-api.ts";
import { currentSession } from "./session.ts";

export class DcpSecretApprovalAuthorizationError extends Schema.TaggedError<DcpSecretApprovalAuthorizationError>()(
  "DcpSecretApprovalAuthorizationError",
  { message: Schema.String },
) {}

/** Rejects unless the cloud confirms the signed-in user as an administrator. */
export async function authorizeDcpSecretHostApproval(): Promise<{ readonly actorId: string }> {
  const refusal = (message: string) => new DcpSecretApprovalAuthorizationError({ message });
  const session = currentSession();
  if (session?.api === undefined) {
    throw refusal("Authenticated desktop session required for secret approval");
  }
  const { actorId } = await authorizeSecretHostApproval(session).catch(() => {
    throw refusal("Organization administrator authorization failed");
  });
  if (actorId !== session.identity.userId) {
    throw refusal("Secret approval identity did not match the desktop session");
  }
  return { actorId };
}
