import { createServer } from "node:net";
import { OpencodePortAllocationError } from "./errors.ts";

/** A port that is free now; nothing reserves it. OpenCode's own "any port" would prefer 4096. */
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
