/** Where the install marker lies. Most launches find none, and need not load what reads it. */
import { join } from "node:path";

export const installMarkerFile = (userDataPath: string) =>
  join(userDataPath, "desktop-update-install.json");
