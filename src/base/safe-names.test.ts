import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { sanitizeFileName, validateStableFilePath } from "./safe-names.ts";
import { temporaryFolder } from "./testing/temporary-folder.ts";

it.each([
  ["../../etc/passwd", "-..-etc-passwd"],
  ["...", "-"],
  ["report. . ", "report"],
  ["con.txt", "con-.txt"],
  [`${"x".repeat(300)}.parquet`, `${"x".repeat(92)}.parquet`],
])("sanitizeFileName turns %s into a safe name", (name, safe) => {
  expect(sanitizeFileName(name)).toBe(safe);
});

it.each([
  { path: "notes.md", error: undefined },
  { path: "../notes.md", error: "Path traversal detected" },
  { path: "%252e%252e%252fnotes.md", error: "Path traversal detected" },
  { path: "way-out/new/notes.md", error: "Path traversal detected" },
  { path: "notes.exe", error: "Invalid file extension: .exe. Allowed: .md, .txt" },
  { path: `${"deep/".repeat(60)}notes.md`, error: "Path exceeds maximum length of 250" },
  { path: "", error: "Invalid path input" },
])("validateStableFilePath checks $path: $error", ({ path, error }) => {
  const base = temporaryFolder();
  symlinkSync(temporaryFolder(), join(base, "way-out"));
  const checked = validateStableFilePath(path, base, {
    allowedExtensions: [".md", ".txt"],
    maxPathLength: 250,
  });
  expect(checked.isValid ? checked.sanitizedPath : checked.error).toContain(
    error ?? join(base, path),
  );
});
