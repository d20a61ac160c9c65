/** The result of one check in a fixture run. */
export interface FixtureCheck {
  readonly checkId: string;
  readonly status: "passed" | "failed" | "warning";
  readonly message: string;
  readonly details?: Readonly<Record<string, unknown>>;
}
