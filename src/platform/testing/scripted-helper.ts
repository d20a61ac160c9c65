/** Runs a function of the test in place of a helper process. */
import { PassThrough } from "node:stream";
import type {
  HelperEvents,
  HelperOptions,
  HelperProcess,
  ParentChannel,
  ParentMessage,
  Port,
} from "../desktop.ts";
import { Listeners } from "../listeners.ts";

/** What the function gets, like the entry file of a helper. */
export interface ScriptedHelper {
  readonly options: HelperOptions;
  readonly parent: ParentChannel;
  readonly stdout: PassThrough;
  readonly stderr: PassThrough;
  readonly exit: (code: number) => void;
  readonly abort: (error: HelperEvents["fatalError"]) => void;
}
export type HelperProgram = (helper: ScriptedHelper) => void;

const KILLED = 137;
const ABORTED = 134;
let lastPid = 4_200_000; // higher than the ids of real processes

export function startScriptedHelper(options: HelperOptions, program: HelperProgram): HelperProcess {
  const outside = new Listeners<HelperEvents>();
  const inside = new Listeners<{ message: ParentMessage }>();
  const [stdout, stderr] = [new PassThrough(), new PassThrough()];
  const ports: Port[] = [];
  let hasEnded = false;

  const end = (code: number, fatal?: HelperEvents["fatalError"]) => {
    if (hasEnded) return;
    hasEnded = true;
    for (const stream of [stdout, stderr]) stream.end();
    queueMicrotask(() => {
      for (const port of ports) port.close();
      if (fatal !== undefined) outside.emit("fatalError", fatal);
      outside.emit("exit", code);
    });
  };
  queueMicrotask(() => {
    outside.emit("spawn", undefined);
    program({
      options,
      parent: {
        postMessage(value) {
          const copy = structuredClone(value);
          if (!hasEnded) queueMicrotask(() => outside.emit("message", copy));
        },
        on: (event, listener) => inside.on(event, listener),
      },
      stdout,
      stderr,
      exit: end,
      abort: (error) => end(ABORTED, error),
    });
  });
  return {
    pid: ++lastPid,
    stdout,
    stderr,
    postMessage(value, given = []) {
      const message = { data: structuredClone(value), ports: given };
      ports.push(...given);
      if (hasEnded) for (const port of given) port.close();
      else queueMicrotask(() => inside.emit("message", message));
    },
    kill: () => end(KILLED),
    on: (event, listener) => outside.on(event, listener),
  };
}
