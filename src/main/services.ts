/**
 * What start-up and shut-down ask of the application's larger parts. The entry file says how each is
 * loaded; for one that is not there yet, start-up logs a line and goes on.
 */
import type { DesktopUpdateState } from "../contract/desktop-contract/updates.ts";

export interface Services {
  readonly installMarker: Service<InstallMarker>;
  readonly rpcServer: Service<HelperHost>;
  readonly builtInPlugin: Service<{ install(): void }>;
  readonly agentServer: Service<AgentServer>;
  readonly aiTracing: Service<AiTracing>;
  readonly warehouseHost: Service<HelperHost>;
  readonly sandboxHost: Service<HelperHost>;
  readonly updater: Service<Updater>;
}
export type ServiceLoaders = {
  readonly [Name in keyof Services]?: Services[Name]["load"];
};

/** A part that is loaded on first use and then kept. */
export interface Service<T> {
  readonly isBuilt: boolean;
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

export interface Updater extends HelperHost {
  /** Fails when the updater cannot be built, as before the RPC server runs. */
  getState(): DesktopUpdateState;
  /** Shows a failure in the update state. */
  mirrorFailure(error: unknown): Promise<unknown>;
  /** The user keeps the application running: deletes the install marker and leaves the state `installing`. */
  cancelInstall(): void;
  /** Writes the install marker when this state's update is installed as the application quits. */
  persistMarkerForQuit(state: DesktopUpdateState): void;
  /** Answers whether the updater quits the application itself, to install an update. */
  handOffQuit(state: DesktopUpdateState): boolean;
}

/** The local agent server's manager. It loads the server itself when it is first needed. */
export interface AgentServer {
  /** Logs its own failure. */
  ensureStarted(): Promise<unknown>;
  stop(): Promise<unknown>;
  /** 0 while the server was never loaded. */
  countStreamingTurns(): number;
  /** Saves every streaming turn as interrupted, each within the time. */
  flushStreamingTurns(timeoutMs: number): Promise<unknown>;
  /** The developers' test of the agent runtime. */
  testRuntime(): Promise<unknown>;
}

export interface AiTracing {
  flush(): Promise<unknown>;
  shutDown(): Promise<unknown>;
}

export function createServices(loaders: ServiceLoaders): Services {
  return {
    installMarker: onFirstUse(loaders.installMarker),
    rpcServer: onFirstUse(loaders.rpcServer),
    builtInPlugin: onFirstUse(loaders.builtInPlugin),
    agentServer: onFirstUse(loaders.agentServer),
    aiTracing: onFirstUse(loaders.aiTracing),
    warehouseHost: onFirstUse(loaders.warehouseHost),
    sandboxHost: onFirstUse(loaders.sandboxHost),
    updater: onFirstUse(loaders.updater),
  };
}

function onFirstUse<T>(start: (() => Promise<T>) | undefined): Service<T> {
  let loading: Promise<T> | undefined;
  let loaded: T | undefined;
  const load = async () => {
    if (start === undefined) throw new Error("This part of the application is not built yet");
    loaded = await start();
    return loaded;
  };
  return {
    isBuilt: start !== undefined,
    load() {
      loading ??= load().catch((error: unknown) => {
        loading = undefined;
        throw error;
      });
      return loading;
    },
    get loaded() {
      return loaded;
    },
  };
}
