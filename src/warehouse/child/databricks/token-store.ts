/** Where Databricks' library finds its token: in main. It reads and writes here at every request. */
import type OAuthPersistence from "@databricks/sql/dist/connection/auth/DatabricksOAuth/OAuthPersistence.js";
import { isDatabricksWorkspaceHost } from "../../databricks-hosts.ts";
import type { DatabricksStoredToken } from "../../ipc-protocol.ts";
import { ensureAccessToken, persistToken, readToken } from "../auth-bridge-client.ts";

/** Requests that follow each other so closely belong to one piece of work. */
const SAME_WORK_MS = 30_000;

/** For the one host of one client. */
export function createTokenStore(): OAuthPersistence.default {
  /** The access tokens that came from main, which need not go back there. */
  const known = new Set<string>();
  /** A token that no keyring keeps. Without it every single request would need a sign-in. */
  let unkept: { readonly token: DatabricksStoredToken; usedAt: number } | undefined;

  /**
   * A library that is given nothing opens the browser itself, whatever the user has chosen. One that is given
   * an expired token renews it beside main, and a refresh token may count only once.
   */
  const signIn = async (host: string) => {
    if (unkept === undefined || Date.now() - unkept.usedAt > SAME_WORK_MS) {
      const given = await ensureAccessToken(host);
      const stored = await readToken(host);
      if (stored !== null) return { ...stored, hasExpired: false };
      unkept = { token: given, usedAt: 0 };
    }
    unkept.usedAt = Date.now();
    return { ...unkept.token, hasExpired: false };
  };

  return {
    async read(host) {
      const stored = (await readToken(host)) ?? undefined;
      const needsMain = (stored?.hasExpired ?? true) && isDatabricksWorkspaceHost(host);
      const token = needsMain ? await signIn(host) : stored;
      if (token !== undefined) known.add(token.accessToken);
      // The library's own class has private members, but it uses only these.
      return token as Awaited<ReturnType<OAuthPersistence.default["read"]>>;
    },
    async persist(host, token: DatabricksStoredToken) {
      const { accessToken, refreshToken, scopes, clientId, provenance } = token;
      if (known.has(accessToken)) return;
      await persistToken(host, {
        accessToken,
        ...(refreshToken !== undefined && { refreshToken }),
        ...(scopes !== undefined && { scopes }),
        ...(clientId !== undefined && { clientId }),
        ...(provenance !== undefined && { provenance }),
      });
    },
  };
}
