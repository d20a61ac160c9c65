/** What the plugin host needs from the application. Imports only types, as every start loads it. */
import type { Desktop } from "../platform/desktop.ts";

export interface DcpHostApplication {
  readonly desktop: Pick<Desktop, "app" | "secretStorage" | "startHelper" | "createPortPair">;
  /** Path of the sandbox process's script: `dcpSandboxChild.js`, or a test's own bundle. */
  readonly sandboxScript: string;
  /** Writes the rows to a file of the local result cache, and returns its size in bytes. */
  readonly writeLocalDcpParquet: (result: LocalResult) => Promise<number>;
}

interface LocalResult {
  readonly storageUri: string;
  readonly fields: readonly { readonly name: string; readonly dataTypeID: number }[];
  readonly rows: readonly (readonly unknown[])[];
  readonly rowCount: number;
}

let application: DcpHostApplication | undefined;

/** Must be called before any other function of this folder. */
export function setUpDcpHost(given: DcpHostApplication): void {
  application = given;
}

export function dcpHostApplication(): DcpHostApplication {
  if (application === undefined) throw new Error("The plugin host has not been set up");
  return application;
}
