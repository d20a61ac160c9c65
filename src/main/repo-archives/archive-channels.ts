/**
 * Handles the page's requests to pack a folder that the user has picked, and to upload the archive.
 */
import { existsSync, statSync } from "node:fs";
import { rm, rmdir } from "node:fs/promises";
import { basename, dirname, resolve } from "node:path";
import { Schema } from "effect";
import { isInsideDirectory } from "../../base/inside-directory.ts";
import { systemTemporaryFolder } from "../../base/private-temporary-folder.ts";
import {
  CreateRepoArchiveInputSchema,
  UploadRepoArchiveInputSchema,
  type UploadRepoArchiveResultSchema,
} from "../../contract/desktop-contract/files.ts";
import type { PageChannels } from "../../platform/desktop.ts";
import { handleRequest } from "../channels/channel-handlers.ts";
import type { PickedFolders } from "../imports/picked-folders.ts";
import { createRepoArchive } from "./archive.ts";
import { uploadArchive } from "./upload.ts";

export class RepoArchiveFolderPathError extends Schema.TaggedError<RepoArchiveFolderPathError>()(
  "RepoArchiveFolderPathError",
  { message: Schema.String },
) {}

export function registerRepoArchiveChannels(channels: PageChannels, picked: PickedFolders): void {
  /**
   * Archives that were created since the application started, and are not uploaded yet. The page
   * can upload no other file.
   */
  const createdRepoArchivePaths = new Set<string>();

  handleRequest(
    channels,
    "createRepoArchive",
    CreateRepoArchiveInputSchema,
    async ({ folderPath }) => {
      const folder = resolve(folderPath);
      const source = picked.paths.get(folder);
      if (source === undefined) {
        throw new RepoArchiveFolderPathError({
          message:
            "Folder path was not selected via the file dialog. Use desktop:select-folder first.",
        });
      }
      if (statSync(source, { throwIfNoEntry: false })?.isDirectory() !== true) {
        throw new RepoArchiveFolderPathError({ message: `Invalid folder path: ${folder}` });
      }
      const archive = await createRepoArchive(source, basename(folder));
      createdRepoArchivePaths.add(archive.archivePath);
      return archive;
    },
  );

  const upload = async (path: string, presignedUrl: string): Promise<string | undefined> => {
    if (!createdRepoArchivePaths.has(path)) {
      return "Archive path was not created by desktop:create-repo-archive.";
    }
    if (!isInsideDirectory(path, resolve(systemTemporaryFolder()))) {
      return "Archive path is outside the temp directory.";
    }
    if (!existsSync(path)) return `Archive not found: ${path}`;
    const error = await uploadArchive(path, presignedUrl);
    if (error !== undefined) return error;
    createdRepoArchivePaths.delete(path);
    // A failure does no harm, since the system deletes old temporary files.
    await removeArchive(path).catch(() => {});
    return undefined;
  };
  handleRequest(
    channels,
    "uploadRepoArchive",
    UploadRepoArchiveInputSchema,
    async ({ archivePath, presignedUrl }): Promise<typeof UploadRepoArchiveResultSchema.Type> => {
      const error = await upload(resolve(archivePath), presignedUrl);
      return error === undefined ? { success: true } : { success: false, error };
    },
  );
}

async function removeArchive(path: string): Promise<void> {
  await rm(path);
  await rmdir(dirname(path));
}
