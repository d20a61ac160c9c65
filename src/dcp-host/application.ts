/** What the plugin host needs of the application. The start loads this file, so it imports only types. */
import type { Desktop } from "../platform/desktop.ts";

export interface DcpHostApplication {
  readonly desktop: Pick<Desktop, "app" | "secretStorage" | "startHelper" | "createPortPair">;
  /** `dcpSandboxChild.js` beside the main scripts. Tests name the source file or a bundle of their own. */
  readonly sandboxScript: string;
  /** Puts rows into the local result cache, and answers the size of their file in bytes. */
  readonly writeLocalDcpParquet: (result: LocalResult) => Promise<number>;
}

interface LocalResult {
  readonly storageUri: string;
  readonly fields: readonly { readonly name: string; readonly dataTypeID: number }[];
  readonly rows: readonly (readonly unknown[])[];
  readonly rowCount: number;
}

let application: DcpHostApplication | undefined;

/** Comes before anything else of this folder. */
export function setUpDcpHost(given: DcpHostApplication): void {
  application = given;
}

export function dcpHostApplication(): DcpHostApplication {
  if (application === undefined) throw new Error("The plugin host has not been set up");
  return application;
}
