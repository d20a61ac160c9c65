/**
 * Pi goes on by itself after it has shortened a chat, or after a passing failure of the model's service. The
 * Claude bridge then asks Claude only if the last word is a user's: after the result of a tool it says
 * nothing, and the answer would end there as if it were complete.
 */
import type { PiExtensionApi } from "./extension-api.ts";

const GO_ON = { type: "text", text: "You were interrupted. Go on where you were." } as const;

export function resumeInterruptedWork(pi: PiExtensionApi): void {
  let hasToolTheLastWord = false;
  pi.on("agent_end", ({ messages }) => {
    hasToolTheLastWord = messages.at(-2)?.role === "toolResult"; // before the failure itself
  });
  pi.on("agent_settled", () => {
    hasToolTheLastWord = false;
  });
  pi.on("agent_start", () => {
    if (!hasToolTheLastWord) return;
    const message = { customType: "kelto-go-on", content: [GO_ON], display: false };
    pi.sendMessage(message, { deliverAs: "steer" });
  });
}
