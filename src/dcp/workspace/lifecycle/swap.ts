/**
 * Replaces several files and folders of a workspace as one step, even if the process dies in
 * between. The new files are prepared in `versions/<id>/.swap/new/`, which has the layout of a
 * workspace, and then renamed into place. The index `workspace.json` comes last. A swap that was
 * interrupted before that is undone. With the new index in place, the swap is complete.
 *
 * The caller must hold the index lock. The plan of a swap is stored below `versions/`, because
 * agents can write elsewhere in a workspace, and a forged plan could install anything.
 */
import { existsSync } from "node:fs";
import { link, readdir, rename } from "node:fs/promises";
import { join } from "node:path";
import { Cause, Effect, Exit, Schema } from "effect";
import { hasErrorCode } from "../../../base/error-cause.ts";
import { withCause } from "../error-text.ts";
import {
  callFileSystem,
  ensurePluginDirectory,
  readPluginTextFile,
  removePluginPath,
  resolvePluginTargetPath,
} from "../plugin-files.ts";
import { writeWorkspaceJson } from "../workspace-json.ts";
import { DcpPluginAtomicRecoveryError, WorkspaceFileWriteError } from "./errors.ts";

const SwapStep = Schema.Struct({
  /** The path both in the workspace and in the folder with the new files. */
  path: Schema.NonEmptyArray(Schema.String),
  kind: Schema.Literal("file", "folder", "removal"),
});
export type SwapStep = typeof SwapStep.Type;

const PLAN = "plan.json";
const swapFolder = (pluginId: string) => ["versions", pluginId, ".swap"];

/**
 * `prepare` writes the new files into the folder that it is given, and returns what to replace. The
 * last step must be the index.
 */
export const swapPaths = Effect.fnUntraced(function* <E, R>(
  root: string,
  pluginId: string,
  prepare: (prepared: string) => Effect.Effect<readonly SwapStep[], E, R>,
) {
  const folder = swapFolder(pluginId);
  const failed = withCause(WorkspaceFileWriteError, "Failed to replace the plugin's files");
  const swap = Effect.gen(function* () {
    const prepared = yield* removePluginPath(root, ...folder).pipe(
      Effect.zipRight(ensurePluginDirectory(root, ...folder, "new")),
      Effect.mapError(failed),
    );
    const steps = yield* prepare(prepared);
    yield* Effect.mapError(carryOut(root, pluginId, steps), failed);
  });
  const outcome = yield* Effect.exit(swap);
  if (Exit.isSuccess(outcome)) return yield* Effect.ignore(clearAway(root, pluginId));
  yield* settle(root, pluginId, Cause.squash(outcome.cause));
  return yield* Effect.failCause(outcome.cause);
}, Effect.uninterruptible);

/** Returns the ids of the plugins whose swap is running, or was interrupted. */
export function findOpenSwaps(root: string): Effect.Effect<string[]> {
  const isOpen = (pluginId: string) => existsSync(join(root, ...swapFolder(pluginId), PLAN));
  return Effect.promise(() =>
    readdir(join(root, "versions")).then(
      (pluginIds) => pluginIds.filter(isOpen),
      () => [],
    ),
  );
}

/** Ends interrupted swaps, so that each plugin's folder and history match the index again. */
export const settleOpenSwaps = Effect.fnUntraced(function* (root: string) {
  for (const pluginId of yield* findOpenSwaps(root)) {
    yield* settle(root, pluginId, "An earlier operation was interrupted");
  }
}, Effect.uninterruptible);

const carryOut = Effect.fnUntraced(function* (
  root: string,
  pluginId: string,
  steps: readonly SwapStep[],
) {
  for (const { path } of steps) yield* ensurePluginDirectory(root, ...path.slice(0, -1));
  const moves = yield* locate(root, pluginId, steps);
  yield* writeWorkspaceJson(root, [...swapFolder(pluginId), PLAN], steps);
  yield* callFileSystem(async () => {
    for (const { kind, place, next, former } of moves) {
      // A hard link keeps the old file, which stays in place until the new one replaces it. A
      // folder cannot have hard links.
      await (kind === "file" ? link : rename)(place, former).catch(ignoreMissing);
      if (kind !== "removal") await rename(next, place);
    }
  });
});

/**
 * Undoes a swap unless the new index is in place already. Can be called again after an
 * interruption.
 */
function settle(root: string, pluginId: string, operationCause: unknown) {
  const folder = swapFolder(pluginId);
  const undo = Effect.gen(function* () {
    const steps = yield* Effect.flatMap(
      readPluginTextFile(root, ...folder, PLAN),
      Schema.decodeUnknown(Schema.parseJson(Schema.NonEmptyArray(SwapStep))),
    );
    const moves = yield* locate(root, pluginId, steps);
    if (!existsSync(moves.at(-1)!.next)) return;
    yield* callFileSystem(async () => {
      for (const { kind, place, next, former } of moves.toReversed()) {
        if (kind !== "removal" && !existsSync(next)) {
          await (kind === "file" && existsSync(former) ? link : rename)(place, next);
        }
        await rename(former, place).catch(ignoreMissing);
      }
    });
  });
  return Effect.when(undo, () => existsSync(join(root, ...folder, PLAN))).pipe(
    Effect.zipRight(clearAway(root, pluginId)),
    Effect.mapError(
      (recoveryCause) =>
        new DcpPluginAtomicRecoveryError({
          message: `Plugin ${pluginId} lifecycle write failed and automatic recovery did not complete. What it replaced lies in ${join(root, ...folder)}`,
          pluginId,
          operationCause,
          recoveryCause,
        }),
    ),
  );
}

/** Deletes the plan first. It would be wrong as soon as some of its files are gone. */
function clearAway(root: string, pluginId: string) {
  const folder = swapFolder(pluginId);
  return Effect.zipRight(
    removePluginPath(root, ...folder, PLAN),
    Effect.ignore(removePluginPath(root, ...folder)),
  );
}

function locate(root: string, pluginId: string, steps: readonly SwapStep[]) {
  const folder = swapFolder(pluginId);
  return Effect.forEach(steps, ({ kind, path }, index) =>
    Effect.all({
      kind: Effect.succeed(kind),
      next: resolvePluginTargetPath(root, ...folder, "new", ...path),
      // The last part of `place` and of `former` can be a symlink, because renaming does not follow
      // it.
      place: Effect.map(resolvePluginTargetPath(root, ...path.slice(0, -1)), (parent) =>
        join(parent, path.at(-1)!),
      ),
      former: Effect.map(resolvePluginTargetPath(root, ...folder), (parent) =>
        join(parent, `former-${index}`),
      ),
    }),
  );
}

function ignoreMissing(error: unknown): void {
  if (!hasErrorCode(error, "ENOENT")) throw error;
}
