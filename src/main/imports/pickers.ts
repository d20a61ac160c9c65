/** Lets the user pick a folder or a CSV file. Both functions return null if nothing was picked. */
import { dirname, resolve } from "node:path";
import { realPath } from "../../base/real-path.ts";
import type { AppWindow, Dialogs } from "../../platform/desktop.ts";
import type { PickedFolders } from "./picked-folders.ts";

export interface PickerPlace {
  readonly dialogs: Dialogs;
  /** The picker closes together with this window. */
  readonly mainWindow: AppWindow | undefined;
  readonly picked: PickedFolders;
}

export async function showFolderPicker({
  dialogs,
  mainWindow,
  picked,
}: PickerPlace): Promise<string | null> {
  if (mainWindow === undefined) return null;
  try {
    const folder = await dialogs.pickFolder({
      over: mainWindow,
      title: "Select a folder",
      ...startIn(picked),
    });
    if (folder === null) return null;
    const path = resolve(folder);
    picked.paths.set(path, realPath(path) ?? path);
    picked.lastPicked = folder;
    return folder;
  } catch (error) {
    console.error("Failed to show folder selection dialog", error);
    return null;
  }
}

export async function showCsvFilePicker({
  dialogs,
  mainWindow,
  picked,
}: PickerPlace): Promise<string | null> {
  if (mainWindow === undefined) return null;
  const file = await dialogs.pickFile({
    over: mainWindow,
    title: "Select a CSV file",
    filters: [
      { name: "CSV files", extensions: ["csv", "tsv"] },
      { name: "All files", extensions: ["*"] },
    ],
    ...startIn(picked),
  });
  if (file !== null) picked.lastPicked = dirname(resolve(file));
  return file;
}

const startIn = ({ lastPicked }: PickedFolders) =>
  lastPicked === undefined ? {} : { startIn: lastPicked };
