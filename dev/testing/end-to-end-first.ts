/**
 * The order in which test files start. A fresh clone knows no durations and goes by size, so a small file
 * that runs for a minute would begin last, with all other cores idle.
 */
import { BaseSequencer, type TestSpecification } from "vitest/node";

export class EndToEndFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const rank = ({ moduleId }: TestSpecification) =>
      moduleId.includes("/dev/end-to-end/") ? 0 : 1;
    return (await super.sort(files)).toSorted((a, b) => rank(a) - rank(b));
  }
}
