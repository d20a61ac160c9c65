import { createHash, randomBytes } from "node:crypto";

/** Creates the random values that tie a callback, and the code in it, to one sign-in. */
export function createPkce() {
  const verifier = randomBytes(32).toString("base64url");
  return {
    verifier,
    challenge: createHash("sha256").update(verifier).digest("base64url"),
    state: randomBytes(16).toString("hex"),
  };
}
