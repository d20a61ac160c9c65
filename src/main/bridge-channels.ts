/** All that answers the window on its bridge channels. It is registered while the shell loads. */
import { registerLocalCacheChannels } from "./local-cache-reads.ts";
import { handleRequest, NoPayload } from "./page-channels.ts";
import type { ShellState } from "./shell-state.ts";

export function registerBridgeChannels({ desktop, settings }: ShellState): void {
  const { app, pageChannels } = desktop;
  registerLocalCacheChannels(pageChannels, app.folders.userData);
  handleRequest(pageChannels, "getInfo", NoPayload, () => ({
    platform: process.platform,
    arch: process.arch,
    version: app.version,
    desktopProtocol: settings.urlScheme,
  }));
}
