/**
 * Gives the agent its current instructions and skills before it is asked. The agent remembers the
 * skills that it has loaded, so a remark below the user's message names those that have changed. In
 * `AGENTS.md`, the remark would stay after the agent has followed it, and each change would cost
 * the model's cache of the chat.
 */
import type { ModelMessage } from "ai";
import { unlessAborted } from "../../base/unless-aborted.ts";
import type { PreparedTurn } from "./turn-records.ts";

/**
 * Returns the messages for the model. Must run before anything subscribes to OpenCode's events,
 * because OpenCode drops its subscribers when it loads new skills.
 */
export async function withCurrentSkills(turn: PreparedTurn): Promise<ModelMessage[]> {
  const changed = await updateSkills(turn);
  const at = turn.modelMessages.findLastIndex(({ role }) => role === "user");
  const question = turn.modelMessages[at];
  if (changed.length === 0 || question?.role !== "user") return turn.modelMessages;
  const { content } = question;
  const words = typeof content === "string" ? [{ type: "text" as const, text: content }] : content;
  const remark = { type: "text" as const, text: remarkOn(changed) };
  return turn.modelMessages.with(at, { ...question, content: [...words, remark] });
}

/**
 * Returns the ids of the skills that have changed since the agent was last told. Leaves out new ones,
 * such as a skill that the user has just asked for by name: the agent cannot have loaded them before.
 */
async function updateSkills({ runtime, cwd, signal }: PreparedTurn): Promise<string[]> {
  const { briefing } = runtime;
  if (briefing === undefined) return [];
  // If the user stops the turn, this wait only ends: the model call handles the stop.
  await unlessAborted(signal, briefing.finished).catch(() => {});
  const changed = [...briefing.changedSkills];
  if (changed.length === 0 || signal.aborted) return [];
  if (runtime.mode === "opencode") {
    // If OpenCode cannot reload now, it still has the old skills, and the next message tries again.
    if (runtime.turnCount > 1) return [];
    const isReloaded = unlessAborted(signal, () => runtime.clientManager.reload(cwd));
    if (!(await isReloaded.catch(() => false))) return [];
  }
  for (const [id] of changed) briefing.changedSkills.delete(id);
  return changed.flatMap(([id, wasThere]) => (wasThere ? [id] : []));
}

const remarkOn = (skills: readonly string[]) =>
  `<changed-skills>
These skills were changed or removed in the course of this chat: ${skills.map((id) => `\`${id}\``).join(", ")}. Before you use one of them, or repeat what you know from it, load it again. Tell the user if an earlier answer no longer holds.
</changed-skills>`;
