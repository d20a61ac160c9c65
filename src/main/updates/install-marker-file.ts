/**
 * The path of the install marker. Most launches find no marker, so this file lets them look for it
 * without loading the code that reads it.
 */
import { join } from "node:path";

export const installMarkerFile = (userDataPath: string) =>
  join(userDataPath, "desktop-update-install.json");
