/** The folders that the user has picked since the application started. They are not stored. */
export interface PickedFolders {
  /** Absolute paths. Only these folders may be packed and uploaded. */
  readonly paths: Set<string>;
  /** The folder in which the next picker opens. */
  lastPicked: string | undefined;
}

export const createPickedFolders = (): PickedFolders => ({
  paths: new Set(),
  lastPicked: undefined,
});
