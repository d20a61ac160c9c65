/** Reports a crashed warehouse process: its exit code, and the end of its error output. */
import { cutUrlParameters } from "../../base/log-redaction.ts";
import type { HelperProcess } from "../../platform/desktop.ts";

const TAIL_LENGTH = 8_192;

export const WAREHOUSE_PROCESS_TAG = "utility-warehouse";

export interface WarehouseChildExitReport {
  readonly message: string;
  readonly exitCode: number;
  readonly stderrTail: string;
}

/**
 * Waits for the exit and for the end of the error output, which come in either order. Returns
 * undefined if the process ended normally.
 */
export async function describeAbnormalExit(
  child: HelperProcess,
): Promise<WarehouseChildExitReport | undefined> {
  const exit = new Promise<number>((resolve) => child.on("exit", resolve));
  const [exitCode, tail] = await Promise.all([exit, readTail(child.stderr)]);
  if (exitCode === 0) return undefined;
  return {
    message: `Warehouse driver utility process exited abnormally (code=${exitCode})`,
    exitCode,
    stderrTail: tail.trim() || "(no stderr captured before exit)",
  };
}

function readTail(stream: HelperProcess["stderr"]): Promise<string> {
  return new Promise((resolve) => {
    if (stream === null) return resolve("");
    let tail = "";
    stream.setEncoding("utf8").on("data", (chunk: string) => {
      // Remove URL parameters before the text is cut. A URL without its start would not be
      // recognised.
      tail = (tail + cutUrlParameters(chunk)).slice(-TAIL_LENGTH);
    });
    stream.once("end", () => resolve(tail)).once("close", () => resolve(tail));
  });
}
