/**
 * How the token of a warehouse is found: stored, else renewed, else from a sign-in that all share. Only a
 * refusal leads to a page in the browser: a service that is away comes back, and nobody may be there to sign in.
 */
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { isTransientStatus, retry } from "../../base/retry.ts";
import { isObjectRecord } from "../../base/untyped-values.ts";
import { SIGN_IN_REQUEST_MS } from "./token-request.ts";

export interface TokenSource<Token, Purpose> {
  /** Read anew each time, since others change it too. */
  readonly stored: () => Token | undefined;
  /** An ageing one is still accepted, but serves only when it cannot be renewed. */
  readonly ageOf: (token: Token) => "fresh" | "ageing" | "expired";
  /** Gives the next token, and stores it. Undefined when this one cannot be renewed. */
  readonly renew: (token: Token) => Promise<Token> | undefined;
  /** Gives the token of a person who signs in, and stores it. */
  readonly signIn: (purpose: Purpose) => Promise<Token>;
  /** Hears of those who come while somebody is asked to sign in. */
  readonly onJoin: (purpose: Purpose) => void;
  /** What the log says before the reason of a refusal. */
  readonly refusedLine: string;
}

export interface TokenSupply<Token, Purpose> {
  readonly ensure: (purpose: Purpose) => Promise<Token>;
  /** Without a sign-in, and only once. Undefined when there is nothing to renew. */
  readonly renewed: () => Promise<Token | undefined>;
}

/** So long an address that does not answer is asked again. */
const RENEWAL_MS = 60_000;

/** For one account. */
export function createTokenSupply<Token, Purpose>(
  source: TokenSource<Token, Purpose>,
): TokenSupply<Token, Purpose> {
  const { stored, ageOf, renew, signIn } = source;
  let renewing: Promise<Token | undefined> | undefined;
  let signingIn: Promise<Token> | undefined;

  const freshToken = () => {
    const token = stored();
    return token !== undefined && ageOf(token) === "fresh" ? token : undefined;
  };
  /** Joined, because a vendor may accept each refresh token only once. */
  const renewed = () =>
    (renewing ??= renewNow().finally(() => {
      renewing = undefined;
    }));
  const renewNow = async () => {
    const token = stored();
    return freshToken() ?? (token && (await renew(token)));
  };

  /** Undefined when only a sign-in helps. */
  const renewedIfPossible = async () => {
    const token = stored();
    const spare = token !== undefined && ageOf(token) === "ageing" ? token : undefined;
    try {
      if (spare !== undefined) return await renewed();
      const limits = { attemptLimitMs: SIGN_IN_REQUEST_MS, limitMs: RENEWAL_MS };
      return await retry(renewed, { ...limits, isTransient: (error) => !isRefusal(error) });
    } catch (error) {
      const reason = errorMessageWithCause(error);
      if (isRefusal(error)) {
        console.warn(source.refusedLine, reason);
        return freshToken(); // somebody may have signed in meanwhile
      }
      if (spare === undefined) throw error;
      console.warn("[warehouse-auth] Using a token that could not be renewed:", reason);
      return spare;
    }
  };

  return {
    renewed,
    async ensure(purpose) {
      const token = freshToken() ?? (await renewedIfPossible());
      if (token !== undefined) return token;
      if (signingIn !== undefined) source.onJoin(purpose);
      return await (signingIn ??= signIn(purpose).finally(() => {
        signingIn = undefined;
      }));
    },
  };
}

/** What the service itself says against a token. Anything else can pass. */
function isRefusal(error: unknown): boolean {
  const status = isObjectRecord(error) ? error["status"] : undefined;
  return typeof status === "number" && status >= 400 && !isTransientStatus(status);
}
