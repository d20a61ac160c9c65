/**
 * An update service that the test controls. It records calls, and raises events or fails as told.
 */
import type { Updater, UpdaterEvents } from "../desktop.ts";
import { Listeners } from "../listeners.ts";

type Call = "check" | "download" | "quitAndInstall";

export interface ScriptedUpdater extends Updater {
  readonly calls: readonly Call[];
  raise<E extends keyof UpdaterEvents>(event: E, value: UpdaterEvents[E]): void;
  /** What a call does besides being recorded. By default, a check finds no update. */
  readonly behaviour: { [Name in Call]?: Updater[Name] };
}

export function createScriptedUpdater(behaviour: ScriptedUpdater["behaviour"] = {}) {
  const events = new Listeners<UpdaterEvents>();
  const calls: Call[] = [];
  const updater: ScriptedUpdater = {
    async check() {
      calls.push("check");
      if (behaviour.check === undefined) events.emit("notAvailable", {});
      else await behaviour.check();
    },
    async download() {
      calls.push("download");
      await behaviour.download?.();
    },
    quitAndInstall() {
      calls.push("quitAndInstall");
      behaviour.quitAndInstall?.();
    },
    on: (event, listener) => events.on(event, listener),

    calls,
    raise: (event, value) => events.emit(event, value),
    behaviour,
  };
  return updater;
}
