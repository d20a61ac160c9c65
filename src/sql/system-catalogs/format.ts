/** The format in which we list the system views of a warehouse. */

export interface SystemCatalogView {
  readonly description: string;
  readonly columns: readonly {
    readonly name: string;
    /** The type's name in this dialect. */
    readonly type: string;
    readonly description: string;
  }[];
}

/**
 * The system views of one dialect. The keys are names with a schema, but without a database or
 * project.
 */
export type SystemCatalogTable = Readonly<Record<string, SystemCatalogView>>;

export const view = (
  description: string,
  columns: readonly (readonly [name: string, type: string, description: string])[],
): SystemCatalogView => ({
  description,
  columns: columns.map(([name, type, description]) => ({ name, type, description })),
});
