/** What start-up and shut-down ask of the application's larger parts. */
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
/** A part that is loaded on first use and then kept. */
export interface Service<T> {
  /** All callers share one load. After a failure the next caller tries again. */
  load(): Promise<T>;
  /** Absent until a load has succeeded. */
  readonly loaded: T | undefined;
}

/** Something that runs until the final quit. */
export interface HelperHost {
  start(): Promise<unknown>;
  dispose(): Promise<unknown>;
}

/** What the application noted down before it quit to install an update. */
export interface InstallMarker {
  decideLaunch(): LaunchGuardDecision;
  /** Reports how the installation went. */
  consume(): Promise<void>;
}
export type LaunchGuardDecision =
  | { readonly action: "continue" }
  /** The installer of another version is still at work: this process must not run. */
  | { readonly action: "exit-pending"; readonly targetVersion: string }
  | { readonly action: "recover"; readonly fromVersion: string; readonly targetVersion: string };

export interface UpdateService extends HelperHost {
  getState(): DesktopUpdateState;
  /** Gives the state after the event and what it asked for. */
  dispatch(event: DesktopUpdateEvent): Promise<DesktopUpdateState>;
  /** Shows a failure in the update state. */
  mirrorFailure(error: unknown): void;
  /** The user keeps the application running: an installation under way is taken back, with its marker. */
  cancelInstall(): void;
  /** Writes the install marker when an update is installed as the application quits. */
  persistMarkerForQuit(): void;
  /** Answers whether the updater quits the application itself, to install an update. */
  handOffQuit(): boolean;
}

/** The local agent server's manager. It loads the server itself when it is first needed. */
export interface AgentServer {
  /** Logs its own failure. */
  ensureStarted(): Promise<{ readonly baseUrl: string; readonly authToken: string }>;
  stop(): Promise<unknown>;
  /** Loaded, but not started. */
  loadServer(): Promise<LocalAgentServerModule>;
  /** 0 while the server was never loaded. */
  countStreamingTurns(): number;
  /** Saves every streaming turn as interrupted, each within the time. */
  flushStreamingTurns(timeoutMs: number): Promise<unknown>;
  /** The developers' test of the agent runtime. */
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
