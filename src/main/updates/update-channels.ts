/** Handles the page's requests to the updater. Each one returns the new update state. */
import { handleRequest, NoPayload } from "../channels/channel-handlers.ts";
import type { ShellState } from "../shell-state.ts";
import type { DesktopUpdateEvent } from "./update-state.ts";

export function registerUpdateChannels({ desktop, services }: ShellState): void {
  const { pageChannels } = desktop;
  const { updater } = services;
  handleRequest(pageChannels, "getUpdateState", NoPayload, async () =>
    (await updater.load()).getState(),
  );
  const requests = {
    checkForUpdates: () => ({ type: "checkRequested", source: "manual", at: Date.now() }),
    retryUpdate: () => ({ type: "retryRequested", at: Date.now() }),
    installUpdate: () => ({ type: "installRequested" }),
    deferUpdate: () => ({ type: "installDeferred" }),
  } satisfies Record<string, () => DesktopUpdateEvent>;
  for (const [channel, event] of Object.entries(requests)) {
    handleRequest(pageChannels, channel as keyof typeof requests, NoPayload, async () =>
      (await updater.load()).dispatch(event()),
    );
  }
}
