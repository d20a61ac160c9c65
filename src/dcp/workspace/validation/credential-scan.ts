/** Finds credentials in a plugin's files. Everybody who gets the plugin could read them. */
import type { PluginTestDiagnostic } from "./diagnostic.ts";

const CREDENTIALS = [
  /-----BEGIN (?:RSA |EC |OPENSSH )?PRIVATE KEY-----/,
  /\bAKIA[A-Z0-9]{16}\b/,
  /\b(?:ghp|github_pat)_[A-Za-z0-9_]{20,}\b/,
  /\bsk_(?:live|test)_[A-Za-z0-9]{16,}\b/,
  /\bxox[baprs]-[A-Za-z0-9-]{16,}\b/,
];

export function holdsCredentials(text: string): boolean {
  return CREDENTIALS.some((pattern) => pattern.test(text));
}

/** `files` are the paths of files that contain credentials. */
export function reportCredentialLeaks(files: readonly string[]): PluginTestDiagnostic {
  const checkId = "security.secret-leakage";
  return files.length === 0
    ? {
        checkId,
        status: "passed",
        message: "No known credential patterns were found in generated artifacts.",
      }
    : {
        checkId,
        status: "failed",
        message: `Potential credentials found in: ${files.join(", ")}.`,
        details: { files },
      };
}
