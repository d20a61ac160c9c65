/**
 * Asks the page for a fresh identity token. The page's answer has no request id, so it serves all
 * waiting requests.
 */
import { Schema } from "effect";
import {
  DesktopEventChannels,
  DesktopSendChannels,
} from "../../contract/desktop-contract/channels.ts";
import { ClerkTokenResponseSchema } from "../../contract/desktop-contract/sign-in.ts";
import { isTrustedSender, senderUrl } from "../channels/trusted-sender.ts";
import { summarizeUrlForLog } from "../instrumentation/auth-summaries.ts";
import type { ShellState } from "../shell-state.ts";

const ANSWER_LIMIT_MS = 5_000;
const isToken = Schema.is(ClerkTokenResponseSchema);

/**
 * Returns null if the page has no token or does not answer in time. The caller then keeps its old
 * token.
 */
export function requestClerkTokenFromWindow(shell: ShellState): Promise<string | null> {
  const { mainWindow, desktop } = shell;
  if (mainWindow === undefined) return Promise.resolve(null);
  return new Promise((resolve) => {
    const end = (token: string | null) => {
      clearTimeout(timer);
      stopListening();
      resolve(token);
    };
    const timer = setTimeout(() => {
      console.warn("[desktop-zero] Clerk token request timed out after 5s");
      end(null);
    }, ANSWER_LIMIT_MS);
    // `handleMessage` would ignore an invalid answer, but such an answer must end the wait.
    const stopListening = desktop.pageChannels.listen(
      DesktopSendChannels.clerkTokenResponse,
      (sender, token) => {
        if (!isTrustedSender(shell, sender)) {
          console.warn("[security] ignored Clerk token response from untrusted sender", {
            senderId: sender.page.id,
            senderUrl: summarizeUrlForLog(senderUrl(sender)),
          });
          return;
        }
        if (!isToken(token)) {
          console.warn(
            "[desktop-zero] Discarding malformed Clerk token response from renderer; falling back to the cached token",
          );
        }
        end(isToken(token) ? token : null);
      },
    );
    mainWindow.page.send(DesktopEventChannels.requestClerkToken);
  });
}
