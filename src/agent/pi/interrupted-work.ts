/**
 * Pi goes on by itself after it has compacted a chat, or after a temporary failure of the model's
 * service. But the Claude bridge asks Claude only if the chat ends with a user message. After a
 * tool result, the answer would stop as if it were complete. So this extension adds a user message.
 */
import type { PiExtensionApi } from "./extension-api.ts";

const GO_ON = { type: "text", text: "You were interrupted. Go on where you were." } as const;

export function resumeInterruptedWork(pi: PiExtensionApi): void {
  let endsWithToolResult = false;
  pi.on("agent_end", ({ messages }) => {
    // The last message is the failure itself, so the one before it is checked.
    endsWithToolResult = messages.at(-2)?.role === "toolResult";
  });
  pi.on("agent_settled", () => {
    endsWithToolResult = false;
  });
  pi.on("agent_start", () => {
    if (!endsWithToolResult) return;
    const message = { customType: "kelto-go-on", content: [GO_ON], display: false };
    pi.sendMessage(message, { deliverAs: "steer" });
  });
}
