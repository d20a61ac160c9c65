import { hasErrorCode } from "./error-cause.ts";

export function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    // Without the right to signal it, the process exists all the same.
    return !hasErrorCode(error, "ESRCH");
  }
}
