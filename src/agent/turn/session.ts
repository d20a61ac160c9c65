/** A chat goes on in the session of its last turn, where the agent remembers its own work. */
import { redactionHash } from "../../base/log-redaction.ts";
import { HarnessLanguageModel } from "../pi/language-model.ts";
import { withHarnessSession } from "../pi/sessions.ts";
import { selectClaudeBridgeModel } from "../pi/claude-models.ts";
import { makeHarnessLayer } from "../runtimes/harness-options.ts";
import { bindSessionToRuntime } from "../runtimes/state.ts";
import { buildOpencodePermissionRules } from "../work-dir/permission-rules.ts";
import { openOpencodeModel } from "./opencode-session.ts";
import { chatHasHistory, shouldForceFreshSession } from "./request.ts";
import type { PlacedTurn, PreparedTurn, TurnModel, TurnRuntimes } from "./turn.ts";

const REUSES_SESSIONS = process.env["OPENCODE_SESSION_REUSE"] !== "false";
const PROGRAM_NAMES = { pi: "Pi harness", opencode: "OpenCode" };

export async function openSession(turn: PlacedTurn, runtimes: TurnRuntimes): Promise<TurnModel> {
  const { state, runtime, request } = turn;
  const storedId = state.localSessionIdsByKey.get(runtime.key);
  const isFresh =
    !REUSES_SESSIONS ||
    shouldForceFreshSession({
      trigger: request.trigger,
      hasHistory: chatHasHistory(request.messages),
      existingSessionId: storedId,
    });

  const program = PROGRAM_NAMES[runtime.mode];
  if (!REUSES_SESSIONS) {
    console.log(`[LocalAgentServer] ${program} session reuse disabled; forcing new session`);
  } else if (isFresh) {
    console.log(`[LocalAgentServer] Forcing fresh ${program} session`);
  } else if (storedId !== undefined) {
    const session = { key: redactionHash(runtime.key), sessionId: storedId };
    console.log(`[LocalAgentServer] Reusing ${program} session`, session);
  }

  const opened =
    runtime.mode === "pi"
      ? await openHarnessModel(turn, runtimes, isFresh)
      : await openOpencodeModel({ ...turn, runtime }, runtimes, { storedId, isFresh });
  console.log("[LocalAgentServer] Selected local stream model", {
    harness: runtime.mode,
    model: opened.modelName,
    source: opened.modelSource,
  });
  return opened;
}

/** For the chat's next turn. */
export function rememberSession({ state, runtime, model }: PreparedTurn): void {
  const sessionId = model.getSessionId();
  if (!REUSES_SESSIONS || !sessionId) return;
  if (state.localSessionIdsByKey.get(runtime.key) === sessionId) return;
  state.localSessionIdsByKey.set(runtime.key, sessionId);
  bindSessionToRuntime(state, runtime, sessionId);
  const session = { key: redactionHash(runtime.key), sessionId };
  console.log(`[LocalAgentServer] Stored ${PROGRAM_NAMES[runtime.mode]} session`, session);
}

async function openHarnessModel(
  { runtime, request, context, folder, cwd }: PlacedTurn,
  { runPromise }: TurnRuntimes,
  createNew: boolean,
): Promise<TurnModel> {
  const { session, modelId } = await withHarnessSession(
    runtime,
    {
      sessionKey: runtime.runtimeFamilyKey,
      modelOverride: selectClaudeBridgeModel(request),
      createNew,
      runtimeWorkDir: runtime.workDir,
      cwd,
      permission: buildOpencodePermissionRules(folder),
      context,
      halvexBinDir: runtime.halvexBinDir,
      triggerContextEnv: runtime.triggerContextEnv,
    },
    { runPromise, makeHarnessLayer },
  );
  const { planMode } = request;
  const model = new HarnessLanguageModel({ modelId, session, taskClass: "main", planMode });
  return { model, modelName: modelId, modelSource: "pi-harness" };
}
