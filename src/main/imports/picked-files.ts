/** Copies files that the user has picked into the application's own folder, under unique names. */
import { randomBytes } from "node:crypto";
import { stat } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { Schema } from "effect";
import { copyLinkFree, openLinkFree } from "../../base/link-free-files.ts";
import { realPath } from "../../base/real-path.ts";

export interface PickedFile {
  readonly sourcePath: string;
  /** If absent, the file's own name is used. */
  readonly displayName?: string | undefined;
}
export interface StoredCopy {
  readonly storedPath: string;
  readonly displayName: string;
  readonly sizeBytes: number;
}

export class SelectedPathNotFileError extends Schema.TaggedError<SelectedPathNotFileError>()(
  "SelectedPathNotFileError",
  { message: Schema.String },
) {}

/** Keeps the extension of the file's name, or uses `fallbackExtension` if it has none. */
export async function copyPickedFileToUserData(
  file: PickedFile,
  target: { readonly folder: string; readonly fallbackExtension: string },
): Promise<StoredCopy> {
  const { displayName } = await statPickedFile(file);
  const extension = extname(displayName) || target.fallbackExtension;
  const name = `${makeStorageId()}${extension}`;
  // Agents can write into the folder of attached files. So the copy is written by `copyLinkFree`,
  // which needs a real path.
  const realCopy = join(realPath(target.folder) ?? target.folder, name);
  await copyLinkFree(file.sourcePath, realCopy);
  // The size of the copy, because the picked file can have grown meanwhile.
  await using copy = await openLinkFree(realCopy);
  const { size } = await copy.stat();
  return { storedPath: join(target.folder, name), displayName, sizeBytes: size };
}

export async function statPickedFile({
  sourcePath,
  displayName = basename(sourcePath),
}: PickedFile): Promise<{ displayName: string; sizeBytes: number }> {
  const status = await stat(sourcePath);
  if (!status.isFile()) {
    throw new SelectedPathNotFileError({ message: "Selected path is not a file." });
  }
  return { displayName, sizeBytes: status.size };
}

/** Returns a unique name. Such names sort by their time of creation. */
export const makeStorageId = () => `${Date.now()}-${randomBytes(8).toString("hex")}`;
