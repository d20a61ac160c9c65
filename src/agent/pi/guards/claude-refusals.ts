/**
 * Keeps Pi from running calls that Claude's program refuses, because of a hook or a permission rule
 * in the user's own settings. Without this, Pi runs each call as soon as Claude has written it, and
 * Claude reads that nothing has happened.
 */
import type { PiExtensionApi } from "../extension-api.ts";

/** The part of a message from Claude's program that tells about calls. */
interface ClaudeMessage {
  readonly event?: { readonly type: string; readonly content_block?: ContentBlock };
  readonly message?: {
    readonly model?: string;
    readonly content?: string | readonly ContentBlock[];
  };
}
interface ContentBlock {
  readonly type: string;
  readonly id?: string;
  readonly tool_use_id?: string;
  readonly content?: unknown;
}

interface Call {
  isDecided: boolean;
  /** Gets the reason if the call is refused. */
  decide(refusal?: string): void;
  /**
   * Resolves to the reason if the call is refused, and not before the earlier calls are decided. An
   * edit can need the file that the call before it writes.
   */
  verdict: Promise<string | undefined>;
  result?: unknown;
  /** Gives the result to Claude's program. Absent until the program asks for it. */
  deliver?: (result: unknown) => void;
}

const NOT_RUN = "The call was stopped before it ran";

/** Calls that Claude has written and Pi has not finished, since the user's newest message. */
let calls = new Map<string, Call>();

function findOrAdd(known: Map<string, Call>, id: string): Call {
  const { promise, resolve } = Promise.withResolvers<string | undefined>();
  const call = known.get(id) ?? {
    isDecided: false,
    decide(refusal) {
      this.isDecided = true;
      resolve(refusal);
    },
    verdict: promise,
  };
  known.set(id, call);
  return call;
}

/**
 * The Claude bridge delivers the results of an answer's calls when Pi has finished all of them. But
 * Claude's program can want the result of one call before it decides on the next. Then Pi would
 * wait forever, so the result is delivered at once.
 */
function deliverResults(): void {
  const isPiWaiting = [...calls.values()].some(({ isDecided }) => !isDecided);
  for (const [id, { result, deliver }] of calls) {
    if (result === undefined || (isPiWaiting && !deliver)) continue;
    if (isPiWaiting) deliver?.(result);
    calls.delete(id);
  }
}

/** The Claude bridge calls these functions, because of our changes in `bridge-source.ts`. */
const fromBridge = {
  async *listen<Message extends ClaudeMessage>(messages: AsyncIterable<Message>) {
    const mine = (calls = new Map<string, Call>());
    const refuseUndecided = () => mine.forEach((call) => call.decide(NOT_RUN));
    let newest: Call | undefined;
    let isCall = false;
    let hasCompleteCall = false;
    try {
      for await (const message of messages) {
        const { type, content_block: block } = message.event ?? {};
        if (type === "message_start") refuseUndecided();
        if (type === "message_start" || type === "message_stop") hasCompleteCall = false;
        if (block) isCall = block.type === "tool_use";
        if (isCall && block?.id) {
          const call = findOrAdd(mine, block.id);
          const verdicts = Promise.all([call.verdict, newest?.verdict]);
          call.verdict = verdicts.then(([refusal]) => refusal);
          newest = call;
        }
        if (isCall && type === "content_block_stop") hasCompleteCall = true;
        const { model, content } = message.message ?? {};
        for (const { tool_use_id: id = "", content: text } of Array.isArray(content) ? content : [])
          mine.get(id)?.decide(typeof text === "string" ? text : JSON.stringify(text));
        // The connection to the model was lost. Claude's program reports that, and then runs the
        // calls that are complete. But Pi waits for the end of Claude's message.
        if (hasCompleteCall && model === "<synthetic>")
          yield { type: "stream_event", event: { type: "message_stop" } };
        yield message;
      }
    } finally {
      refuseUndecided();
    }
  },

  /**
   * Called when Claude's program asks for the result of a call, so it has not refused the call. This
   * can be before `listen` gets the call, because messages wait while Pi is busy.
   */
  approve(id: string | undefined) {
    // Old versions of the program do not say which call they mean.
    for (const call of id === undefined ? calls.values() : [findOrAdd(calls, id)]) call.decide();
  },

  awaitResult(id: string, deliver: (result: unknown) => void) {
    const call = calls.get(id);
    if (call) call.deliver = deliver;
    deliverResults();
  },
};

/** Must be called before the bridge loads. */
export function heedClaudesRefusals(pi: PiExtensionApi): void {
  Object.assign(globalThis, { keltoClaudeCalls: fromBridge });
  pi.on("tool_execution_end", ({ toolCallId, result: { content }, isError }) => {
    const call = calls.get(toolCallId);
    if (call) call.result = { content, isError };
    call?.decide(); // Pi refuses some calls itself, and the next ones must not wait for those
    deliverResults();
  });
}

interface Tool {
  execute(callId: string, ...more: unknown[]): Promise<unknown>;
}

export const afterApproval = <Given extends Tool>(tool: Given): Given => ({
  ...tool,
  async execute(callId, ...more) {
    const refusal = await calls.get(callId)?.verdict;
    if (refusal !== undefined) throw new Error(refusal);
    return tool.execute(callId, ...more);
  },
});
