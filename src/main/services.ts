/** Interfaces of the application's larger parts, as start-up and shut-down use them. */
import type * as ProviderMode from "../agent/providers/provider-mode.ts";
import type * as AgentServerOperations from "../agent/server/agent-server.ts";
import type { DesktopUpdateState } from "../contract/desktop-contract/updates.ts";
import type { WarehouseOperations } from "../warehouse/host/warehouse-host.ts";
import type { DesktopUpdateEvent } from "./updates/update-state.ts";

export interface Services {
  readonly installMarker: Service<InstallMarker>;
  readonly rpcServer: Service<HelperHost>;
  readonly builtInPlugin: Service<{ install(): Promise<void> }>;
  readonly agentServer: Service<AgentServer>;
  readonly aiTracing: Service<AiTracing>;
  readonly warehouseHost: Service<HelperHost & WarehouseOperations>;
  readonly sandboxHost: Service<HelperHost>;
  readonly updater: Service<UpdateService>;
}
/** A part of the application that is loaded on first use and then kept. */
export interface Service<T> {
  /** All callers share one load. After a failure the next caller tries again. */
  load(): Promise<T>;
  /** Absent until a load has succeeded. */
  readonly loaded: T | undefined;
}

/** A service that runs until the application quits. */
export interface HelperHost {
  start(): Promise<unknown>;
  dispose(): Promise<unknown>;
}

/** Reads the marker that the application has left before it quit to install an update. */
export interface InstallMarker {
  decideLaunch(): LaunchGuardDecision;
  /** Reports to analytics how the installation has ended. */
  consume(): Promise<void>;
}
export type LaunchGuardDecision =
  | { readonly action: "continue" }
  /** Another version is still being installed, so this process must exit. */
  | { readonly action: "exit-pending"; readonly targetVersion: string }
  | { readonly action: "recover"; readonly fromVersion: string; readonly targetVersion: string };

export interface UpdateService extends HelperHost {
  getState(): DesktopUpdateState;
  /** Applies the event to the update state, and runs the next step. Returns the new state. */
  dispatch(event: DesktopUpdateEvent): Promise<DesktopUpdateState>;
  /** Puts the error into the update state, which the page shows. */
  mirrorFailure(error: unknown): void;
  /** Called when the user decides not to quit. Cancels an installation that has begun. */
  cancelInstall(): void;
  /** Must be called before quitting. Writes the install marker if an update will be installed. */
  persistMarkerForQuit(): void;
  /**
   * Lets the updater quit the application if an update is ready. Returns false if the caller must
   * quit the application itself.
   */
  handOffQuit(): boolean;
}

/** Manages the local agent server, and loads the server's module when it is first needed. */
export interface AgentServer {
  /** Logs the error if the start fails. */
  ensureStarted(): Promise<{ readonly baseUrl: string; readonly authToken: string }>;
  stop(): Promise<unknown>;
  /** Loads the server's module without starting the server. */
  loadServer(): Promise<LocalAgentServerModule>;
  /** Returns 0 if the server has not been loaded yet. */
  countStreamingTurns(): number;
  /** Saves every streaming turn as interrupted. The time limit is for each turn. */
  flushStreamingTurns(timeoutMs: number): Promise<unknown>;
  /** Runs the self-test of the agent runtime, which only developers use. */
  testRuntime(): Promise<unknown>;
}

export type LocalAgentServerModule = typeof AgentServerOperations &
  Pick<typeof ProviderMode, "getLocalAgentProviderModeState" | "setLocalAgentProviderMode"> & {
    testLocalAgent(): Promise<unknown>;
  };

export interface AiTracing {
  flush(): Promise<unknown>;
  shutDown(): Promise<unknown>;
}
