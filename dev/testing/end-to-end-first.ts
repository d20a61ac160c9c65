/**
 * Starts the end-to-end tests first, because they take longest. By default, Vitest starts the
 * largest files first if it knows no durations, as in a fresh clone. A small file that runs for a
 * minute would then start last, while all other cores are idle.
 */
import { BaseSequencer, type TestSpecification } from "vitest/node";

export class EndToEndFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const rank = ({ moduleId }: TestSpecification) =>
      moduleId.includes("/dev/end-to-end/") ? 0 : 1;
    return (await super.sort(files)).toSorted((a, b) => rank(a) - rank(b));
  }
}
