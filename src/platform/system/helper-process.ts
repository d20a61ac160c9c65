/** Starts helper processes. These are Node.js processes with no environment but the given one. */
import { fork } from "node:child_process";
import { constants } from "node:os";
import { killWhenMainEnds } from "../../base/clean-up-after-exit.ts";
import type { HelperEvents, HelperOptions, HelperProcess, Port } from "../desktop.ts";
import { Listeners } from "../listeners.ts";
import { type Handover, PortRelay } from "../port-relay.ts";

/** The exit code that a shell has for a program that cannot be started. */
const NOT_STARTED = 127;
/** How long "exit" waits for the last output, which a process of the helper may keep open. */
const LAST_OUTPUT_MS = 500;
/** The exit codes of Node.js after a fatal error. Which one it is depends on the processor. */
const ABORTED = ["SIGABRT", "SIGTRAP", "SIGILL"].map(
  (name) => 128 + constants.signals[name as NodeJS.Signals],
);
const LONGEST_REPORT = 65_536;
const UNTRUSTED = [
  "--no-node-snapshot",
  "--permission",
  "--allow-addons",
  "--allow-fs-read=*",
  "--no-experimental-sqlite", // SQLite could write files despite the permissions
  "--disable-warning=SecurityWarning", // otherwise Node.js warns of `--allow-addons` at each start
];

export function startHelper(options: HelperOptions): HelperProcess {
  // Without a listener for this signal, Node.js opens a debugger at it. Any helper could send it.
  if (process.listenerCount("SIGUSR1") === 0) process.on("SIGUSR1", () => {});
  const child = fork(options.script, [], {
    serialization: "advanced", // so that bytes, dates and undefined arrive unchanged
    silent: true,
    env: { ...options.env },
    execArgv: [
      `--title=${options.serviceName}`,
      "--disable-sigusr1",
      ...(options.runsUntrustedScripts === true ? UNTRUSTED : []),
    ],
  });
  killWhenMainEnds(child);
  const listeners = new Listeners<HelperEvents>();
  // Errors are ignored: the end of the process is reported by "exit".
  const send = (message: unknown) => void child.send(message as object, () => {});
  const relay = new PortRelay(send);
  let lastPort = 0;
  let hasEnded = false;

  const receive = (message: unknown) => {
    if (!relay.receive(message)) listeners.emit("message", message);
  };
  const startReceiving = () => {
    // Node.js holds messages back until there is a listener.
    if (!child.listeners("message").includes(receive)) child.on("message", receive);
  };
  const end = (code: number) => {
    if (hasEnded) return;
    hasEnded = true;
    relay.closeAll();
    const report = ABORTED.includes(code) ? readFatalReport() : "";
    if (report !== "") {
      const location = report.slice(FATAL.length).split("\n", 1)[0]!;
      listeners.emit("fatalError", { type: "FatalError", location, report });
    }
    listeners.emit("exit", code);
  };

  const readFatalReport = watchForFatalReport(child.stderr);
  child.stdout?.resume(); // unread output would block the helper
  child.on("spawn", () => listeners.emit("spawn", undefined));
  child.on("error", () => {
    if (child.pid === undefined) end(NOT_STARTED);
  });
  child.on("exit", (code, signal) => {
    const number = code ?? 128 + (signal === null ? 0 : constants.signals[signal]);
    child.on("close", () => end(number));
    setTimeout(end, LAST_OUTPUT_MS, number).unref();
  });

  return {
    pid: child.pid,
    stdout: child.stdout,
    stderr: child.stderr,
    postMessage(value, ports: readonly Port[] = []) {
      if (ports.length === 0) return send(value);
      if (hasEnded) return ports.forEach((port) => port.close());
      const numbers = ports.map(() => ++lastPort);
      send({ "port:handover": numbers, data: value } satisfies Handover);
      ports.forEach((port, index) => relay.join(numbers[index]!, port));
      startReceiving();
    },
    kill: () => void child.kill("SIGKILL"),
    on(event, listener) {
      if (event === "message") startReceiving();
      return listeners.on(event, listener);
    },
  };
}

/** Node.js prints this before it aborts; the report is all that follows. */
const FATAL = "FATAL ERROR: ";

function watchForFatalReport(stderr: NodeJS.ReadableStream | null): () => string {
  let text = "";
  stderr?.on("data", (chunk: Buffer) => {
    text += chunk.toString();
    const start = text.lastIndexOf(FATAL);
    text = start < 0 ? text.slice(-FATAL.length) : text.slice(start, start + LONGEST_REPORT);
  });
  return () => (text.startsWith(FATAL) ? text : "");
}
