import { createHash, randomBytes } from "node:crypto";

/** What ties a callback, and the code in it, to the one sign-in that asked for it. */
export function createPkce() {
  const verifier = randomBytes(32).toString("base64url");
  return {
    verifier,
    challenge: createHash("sha256").update(verifier).digest("base64url"),
    state: randomBytes(16).toString("hex"),
  };
}
