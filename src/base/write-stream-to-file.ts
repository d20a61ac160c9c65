/** Saves a download without holding it in memory. */
import { open, rm } from "node:fs/promises";

/** The file must not exist, and only this user can read it. After a failure nothing of it stays. */
export async function writeStreamToFile(
  body: AsyncIterable<Uint8Array>,
  path: string,
  signal: AbortSignal,
): Promise<void> {
  const file = await open(path, "wx", 0o600);
  try {
    await file.writeFile(body, { signal }).finally(() => file.close());
  } catch (error) {
    await rm(path, { force: true });
    throw signal.aborted ? signal.reason : error; // which says more than "aborted"
  }
}
