/** The result of one check of a source that runs with recorded answers. */
export interface FixtureCheck {
  readonly checkId: string;
  readonly status: "passed" | "failed" | "warning";
  readonly message: string;
  readonly details?: Readonly<Record<string, unknown>>;
}
