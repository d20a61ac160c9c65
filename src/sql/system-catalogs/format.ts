/** How the views that a warehouse keeps about itself are written down. */

export interface SystemCatalogView {
  readonly description: string;
  readonly columns: readonly {
    readonly name: string;
    /** In the dialect's own type names. */
    readonly type: string;
    readonly description: string;
  }[];
}

/** The views of one dialect by name: schema and view, never a database or project before them. */
export type SystemCatalogTable = Readonly<Record<string, SystemCatalogView>>;

export const view = (
  description: string,
  columns: readonly (readonly [name: string, type: string, description: string])[],
): SystemCatalogView => ({
  description,
  columns: columns.map(([name, type, description]) => ({ name, type, description })),
});
