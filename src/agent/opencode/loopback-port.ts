import { createServer } from "node:net";
import { OpencodePortAllocationError } from "./errors.ts";

/**
 * Returns a port that is free now, without reserving it. If OpenCode chose a port itself, it would
 * first try 4096, the usual port of the user's own OpenCode.
 */
export function allocateLoopbackPort(): Promise<number> {
  return new Promise((resolve, reject) => {
    const listener = createServer().unref().once("error", reject);
    listener.listen(0, "127.0.0.1", () => {
      const address = listener.address();
      listener.close((error) => {
        if (error) return reject(error);
        if (typeof address === "object" && address !== null) return resolve(address.port);
        reject(
          new OpencodePortAllocationError({ message: "Failed to allocate local OpenCode port" }),
        );
      });
    });
  });
}
