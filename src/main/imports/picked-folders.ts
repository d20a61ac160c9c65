/** What the user has picked since the application started. Nothing of it is stored. */
export interface PickedFolders {
  /**
   * The real path of each folder, by the absolute path that the picker returned. Only these folders
   * may be packed and uploaded. Their real paths are kept from the start, because an agent could
   * later replace a folder by a symlink to another one.
   */
  readonly paths: Map<string, string>;
  /** Where the next picker starts. */
  lastPicked: string | undefined;
}

export const createPickedFolders = (): PickedFolders => ({
  paths: new Map(),
  lastPicked: undefined,
});
