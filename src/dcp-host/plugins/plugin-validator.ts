/**
 * Validates a draft, and saves the report that is needed to install it. The audit file of the
 * workspace records each validation.
 */
import { basename, dirname } from "node:path";
import { Data, Effect } from "effect";
import { runPromise } from "../../base/run-promise.ts";
import type { DcpValidatePluginInputSchema } from "../../contract/desktop-contract/plugins.ts";
import type { DcpAuditEvent } from "../../dcp/contract/audit-event.ts";
import { appendLifecycleEvent } from "../../dcp/workspace/lifecycle/audit-file.ts";
import { canonicalPluginRoot } from "../../dcp/workspace/plugin-files.ts";
import { readPluginManifest } from "../../dcp/workspace/plugin-folders.ts";
import { checkPluginId } from "../../dcp/workspace/plugin-id.ts";
import { DcpPluginWorkspace } from "../../dcp/workspace/plugin-workspace.ts";
import { validatePluginDirectory } from "../../dcp/workspace/validation/validate-plugin.ts";
import { isDcpWorkspaceRoot, resolveDcpPluginPath } from "./plugin-paths.ts";

export class DcpDraftPathInvalidError extends Data.TaggedError("DcpDraftPathInvalidError")<{
  readonly message: string;
  readonly pluginId: string;
}> {}

export class DcpDraftPluginIdInvalidError extends Data.TaggedError("DcpDraftPluginIdInvalidError")<{
  readonly message: string;
  readonly requestedPluginId: string;
  readonly sanitizedPluginId: string;
}> {}

export class DcpDraftIdentityMismatchError extends Data.TaggedError(
  "DcpDraftIdentityMismatchError",
)<{
  readonly message: string;
  readonly requestedPluginId: string;
  readonly manifestPluginId: string;
}> {}

export class DcpValidationExecutionError extends Data.TaggedError("DcpValidationExecutionError")<{
  readonly message: string;
  readonly cause: unknown;
}> {}

type Request = typeof DcpValidatePluginInputSchema.Type;

/**
 * If the draft fails a check, the result says so. Fails only if the draft cannot be checked, as
 * when its manifest is invalid.
 */
export const validateDcpPlugin = (request: Request) => runPromise(validateDraft(request));

const validateDraft = Effect.fn("desktop.dcp.validateDraft")(function* (request: Request) {
  const { pluginId, workspaceRoot } = yield* authorizeDraft(request);
  const workspace = yield* DcpPluginWorkspace.create({ root: workspaceRoot, type: "user" });
  const folder = ["drafts", pluginId];
  // Not `workspace.readPluginManifest`: if the draft has no `plugin.json`, that method can read the
  // installed plugin's manifest instead.
  const manifest = yield* readPluginManifest(workspaceRoot, folder);
  // Fails if the folder is a symlink.
  const pluginPath = yield* canonicalPluginRoot(workspaceRoot, ...folder);
  if (manifest.pluginId !== pluginId) {
    return yield* new DcpDraftIdentityMismatchError({
      message: "Draft manifest identity does not match the requested plugin",
      requestedPluginId: pluginId,
      manifestPluginId: manifest.pluginId,
    });
  }
  const note = (eventType: DcpAuditEvent["eventType"], details: object, occurredAt?: string) =>
    appendLifecycleEvent(workspaceRoot, {
      eventType,
      pluginId,
      pluginVersion: manifest.pluginVersion,
      ...(occurredAt && { occurredAt }),
      details: { stage: "desktop_authoring_review", ...details },
    });

  yield* note("validation_started", {});
  const result = yield* validatePluginDirectory({ pluginPath }).pipe(
    Effect.mapError(
      (cause) =>
        new DcpValidationExecutionError({
          message: "Local plugin validation could not complete",
          cause,
        }),
    ),
    Effect.tapError(() => note("validation_failed", { status: "errored" })),
  );
  const { reportId, status, artifact, validatedAt } = result.report;
  yield* workspace.saveValidationReport(pluginId, result.report);
  const details = { reportId, status, artifactVersion: artifact?.artifactVersion ?? "unavailable" };
  yield* note(result.ok ? "validation_succeeded" : "validation_failed", details, validatedAt);
  return result;
});

const authorizeDraft = Effect.fn("desktop.dcp.authorizeDraft")(function* (request: Request) {
  const { pluginId } = request;
  const badPath = (message: string) => new DcpDraftPathInvalidError({ message, pluginId });
  const badId = (fault: string, sanitizedPluginId: string) =>
    new DcpDraftPluginIdInvalidError({
      message: `Requested draft plugin identity is ${fault}`,
      requestedPluginId: pluginId,
      sanitizedPluginId,
    });

  const pluginPath = yield* Effect.try({
    try: () => resolveDcpPluginPath(pluginId, request.pluginPath),
    catch: () => badPath("DCP pluginPath security violation"),
  });
  const sanitized = yield* Effect.mapError(checkPluginId(pluginId), () => badId("invalid", ""));
  if (sanitized !== pluginId) return yield* badId("not canonical", sanitized);

  const workspaceRoot = dirname(dirname(pluginPath));
  const isRoot = yield* Effect.try({
    try: () => isDcpWorkspaceRoot(workspaceRoot),
    catch: () => badPath("DCP plugin workspace root could not be authorized"),
  });
  if (!isRoot || basename(pluginPath) !== pluginId || basename(dirname(pluginPath)) !== "drafts") {
    return yield* badPath(`Expected draft path to end with drafts/${pluginId}`);
  }
  return { pluginId, workspaceRoot };
});
