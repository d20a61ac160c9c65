import { hasErrorCode } from "./error-cause.ts";

export function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    // Other errors mean that the process exists, but that we may not signal it.
    return !hasErrorCode(error, "ESRCH");
  }
}
