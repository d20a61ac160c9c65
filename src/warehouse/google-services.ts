/** The addresses of Google's services. Development builds can use one test server for all. */
import { buildSettings } from "../contract/build-settings.ts";

export function googleServices() {
  const standIn = buildSettings.isPackaged ? undefined : process.env["KELTO_DEV_GOOGLE_URL"];
  return {
    authorize: `${standIn ?? "https://accounts.google.com"}/o/oauth2/v2/auth`,
    token: `${standIn ?? "https://oauth2.googleapis.com"}/token`,
    bigQuery: `${standIn ?? "https://bigquery.googleapis.com"}/bigquery/v2`,
  };
}
