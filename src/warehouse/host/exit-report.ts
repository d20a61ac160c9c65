/** What the crash reports learn of a warehouse process that ended badly: its code and its last words. */
import { cutUrlParameters } from "../../base/log-redaction.ts";
import type { HelperProcess } from "../../platform/desktop.ts";

const TAIL_LENGTH = 8_192;

export const WAREHOUSE_PROCESS_TAG = "utility-warehouse";

export interface WarehouseChildExitReport {
  readonly message: string;
  readonly exitCode: number;
  readonly stderrTail: string;
}

/** Waits for both the exit and the end of the error output, which come in either order. */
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
      // Before it is shortened: an address without its beginning would not be recognised later.
      tail = (tail + cutUrlParameters(chunk)).slice(-TAIL_LENGTH);
    });
    stream.once("end", () => resolve(tail)).once("close", () => resolve(tail));
  });
}
