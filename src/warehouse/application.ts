/** What the work from the cloud needs of the application around it. Main hands it in while the shell loads. */
import { join } from "node:path";
import type { Desktop } from "../platform/desktop.ts";
import type { WarehouseOperations } from "./host/warehouse-host.ts";

export interface WarehouseApplication {
  readonly desktop: Pick<Desktop, "app" | "openExternally" | "secretStorage">;
  readonly loadWarehouseHost: () => Promise<WarehouseOperations>;
  /** Waits for the agent server's start. Fails when it cannot start, or the application is quitting. */
  readonly agentServer: () => Promise<{ readonly baseUrl: string; readonly authToken: string }>;
  /** Tells the crash reports who is signed in; undefined when nobody is. */
  readonly reportIdentity: (
    identity: { readonly userId: string; readonly orgId: string } | undefined,
  ) => void;
  readonly logCanary: (name: string) => void;
  /** The developer's checkout whose background agents this desktop runs. */
  readonly devWorktree: string | undefined;
}

let registered: WarehouseApplication | undefined;

/** A second call replaces the first. */
export function setUpWarehouseApplication(handedIn: WarehouseApplication): void {
  registered = handedIn;
}

export function warehouseApplication(): WarehouseApplication {
  if (registered === undefined) throw new Error("setUpWarehouseApplication has not been called");
  return registered;
}

export function userDataPath(...names: readonly string[]): string {
  return join(warehouseApplication().desktop.app.folders.userData, ...names);
}
