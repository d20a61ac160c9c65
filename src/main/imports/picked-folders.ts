/** What the user picked during this run. Nothing of it is stored. */
export interface PickedFolders {
  /** Absolute paths. Only these folders may be packed and sent away. */
  readonly paths: Set<string>;
  /** Where the next picker starts. */
  lastPicked: string | undefined;
}

export const createPickedFolders = (): PickedFolders => ({
  paths: new Set(),
  lastPicked: undefined,
});
