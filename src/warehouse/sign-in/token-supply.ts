/**
 * Finds a valid token for a warehouse: the stored one, a renewed one, or one from a new sign-in,
 * which concurrent callers share. If the service refuses to renew the token, the sign-in page
 * opens. If the service is only unavailable, no page opens, because the user may not be there to
 * sign in.
 */
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { isTransientStatus, retry } from "../../base/retry.ts";
import { isObjectRecord } from "../../base/untyped-values.ts";
import { SIGN_IN_REQUEST_MS } from "./token-request.ts";

export interface TokenSource<Token, Purpose> {
  /** Reads the stored token. Called each time, because other code changes it too. */
  readonly stored: () => Token | undefined;
  /** An "ageing" token is still valid, but is used only if it cannot be renewed. */
  readonly ageOf: (token: Token) => "fresh" | "ageing" | "expired";
  /** Returns a new token, and stores it. Returns undefined if the given one cannot be renewed. */
  readonly renew: (token: Token) => Promise<Token> | undefined;
  /** Lets the user sign in. Returns the new token, and stores it. */
  readonly signIn: (purpose: Purpose) => Promise<Token>;
  /** Called when another caller needs the token while the user is already asked to sign in. */
  readonly onJoin: (purpose: Purpose) => void;
  /** The start of the log line for a refused renewal. The reason follows. */
  readonly refusedLine: string;
}

export interface TokenSupply<Token, Purpose> {
  readonly ensure: (purpose: Purpose) => Promise<Token>;
  /** Tries once to renew the token, without a sign-in. Returns undefined if it is not renewable. */
  readonly renewed: () => Promise<Token | undefined>;
}

/** How long a renewal is retried while the service does not respond. */
const RENEWAL_MS = 60_000;

/** Creates the token supply of one account. */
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
  /** Concurrent callers share one renewal, because a refresh token may work only once. */
  const renewed = () =>
    (renewing ??= renewNow().finally(() => {
      renewing = undefined;
    }));
  const renewNow = async () => {
    const token = stored();
    return freshToken() ?? (token && (await renew(token)));
  };

  /** Returns undefined if only a sign-in can help. */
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
        return freshToken(); // the user may have signed in meanwhile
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

/** Whether the service has refused the token. Any other error may be temporary. */
function isRefusal(error: unknown): boolean {
  const status = isObjectRecord(error) ? error["status"] : undefined;
  return typeof status === "number" && status >= 400 && !isTransientStatus(status);
}
