/** Tells whether the computer is short of memory. */
import { execFile } from "node:child_process";
import { availableMemory } from "node:process";
import { promisify } from "node:util";

export async function isMemoryShort(leastBytes: number): Promise<boolean> {
  if (process.platform !== "darwin") return availableMemory() < leastBytes;
  // macOS fills free memory with caches. Its own warning level is above 1 when memory is short.
  const asked = ["-n", "kern.memorystatus_vm_pressure_level"];
  const { stdout } = await promisify(execFile)("sysctl", asked);
  return Number(stdout) > 1;
}
