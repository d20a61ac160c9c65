/** Tracks the running warehouse process and the open auth bridges, and limits restarts. */
import { Context, Data, Effect, Layer } from "effect";
import { createRespawnLimit } from "../../contract/helper-transport/respawn-limit.ts";
import type { HelperProcess, Stop } from "../../platform/desktop.ts";

export class WarehouseChildRespawnRateLimitError extends Data.TaggedError(
  "WarehouseChildRespawnRateLimitError",
)<{ readonly message: string }> {}

export class WarehouseChildLifecycle extends Context.Tag("kelto/WarehouseChildLifecycle")<
  WarehouseChildLifecycle,
  ReturnType<typeof createLifecycle>
>() {}

export const layerWarehouseChildLifecycle = Layer.scoped(
  WarehouseChildLifecycle,
  Effect.acquireRelease(Effect.sync(createLifecycle), ({ disposeAll }) => Effect.sync(disposeAll)),
);

function createLifecycle() {
  let current: HelperProcess | undefined;
  const bridges = new Map<HelperProcess, Stop>();
  return {
    recordSpawnAndAssertAllowed: createRespawnLimit(
      (count, seconds) =>
        new WarehouseChildRespawnRateLimitError({
          message: `[warehouse-host] respawn rate limit hit (${count} respawns within ${seconds}s) — refusing to respawn warehouse child. Restart the app to recover.`,
        }),
    ),
    trackBridge: (child: HelperProcess, close: Stop) => void bridges.set(child, close),
    spawned: (child: HelperProcess) => void (current = child),
    exited: (child: HelperProcess) => {
      bridges.get(child)?.();
      bridges.delete(child);
      if (current === child) current = undefined;
    },
    killCurrent: () => current?.kill(),
    disposeAll: () => {
      current?.kill();
      current = undefined;
      for (const close of bridges.values()) close();
      bridges.clear();
    },
  };
}
