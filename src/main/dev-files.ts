/**
 * Handles two files that only development builds use: environment variables from `.env`, and a
 * marker that the application writes when it exits, so that the next start recognises a hot
 * restart. Errors with these files are ignored.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const HOT_RESTART_MS = 5_000;
const markerFile = (userData: string) => join(userData, "dev-hot-restart-marker.json");

/** Sets those variables of the file that `env` does not have yet. */
export function readEnvironmentFile(file: string, env: NodeJS.ProcessEnv): void {
  const text = attempt(() => readFileSync(file, "utf8")) ?? "";
  for (const line of text.split("\n").map((raw) => raw.trim())) {
    const equals = line.indexOf("=");
    if (line.startsWith("#") || equals < 0) continue;
    const name = line.slice(0, equals).trim();
    const value = line.slice(equals + 1).trim();
    env[name] ??= /^(?:"[^]*"|'[^]*')$/.test(value) ? value.slice(1, -1) : value;
  }
}

export function writeHotRestartMarker(userData: string): void {
  attempt(() => {
    mkdirSync(userData, { recursive: true });
    writeFileSync(markerFile(userData), JSON.stringify({ exitedAtMs: Date.now() }));
  });
}

/** Returns whether another process of this application has ended within the last 5 seconds. */
export function consumeHotRestartMarker(userData: string): boolean {
  const file = markerFile(userData);
  const marker = attempt(() => Object(JSON.parse(readFileSync(file, "utf8"))) as object);
  if (marker === undefined) return false;
  attempt(() => rmSync(file));
  const { exitedAtMs } = marker as { exitedAtMs?: unknown };
  if (typeof exitedAtMs !== "number") return false;
  const sinceExitMs = Date.now() - exitedAtMs;
  return 0 <= sinceExitMs && sinceExitMs <= HOT_RESTART_MS;
}

function attempt<T>(work: () => T): T | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}
