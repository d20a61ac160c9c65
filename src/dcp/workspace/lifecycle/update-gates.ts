/**
 * Checks whether an update can be installed. The functions throw if the update is blocked, if the
 * caller has not shown the current preview, or if the user has not confirmed new permissions and
 * breaking changes.
 */
import type { DcpUpdatePreview } from "../../contract/update-preview.ts";
import {
  DcpPluginDeprecatedTargetError,
  DcpPluginUpdateBlockedError,
  DcpPluginUpdateConfirmationRequiredError,
} from "./errors.ts";

export interface DcpPluginUpdateOptions {
  /** Allows replacing an installed version. */
  readonly allowUpdate?: boolean | undefined;
  /** The version that is installed as far as the caller knows. */
  readonly expectedCurrentVersion?: string | undefined;
  /** The token of the preview that the caller has shown. */
  readonly previewToken?: string | undefined;
  readonly confirmRiskyChanges?: boolean | undefined;
  /** Set if the installation is a rollback from this version. */
  readonly rollbackFromVersion?: string | undefined;
  readonly rollbackReason?: string | undefined;
  readonly deprecatedTarget?: boolean | undefined;
}

export const UPDATE_REFUSALS = [
  DcpPluginDeprecatedTargetError,
  DcpPluginUpdateBlockedError,
  DcpPluginUpdateConfirmationRequiredError,
] as const;

export function assertLocalUpdateGate(
  pluginId: string,
  preview: DcpUpdatePreview,
  options: DcpPluginUpdateOptions | undefined,
): void {
  if (preview.blocked) {
    throw new DcpPluginUpdateBlockedError({
      message: "Local plugin update failed validation or install policy",
      pluginId,
      reasons: preview.policyReasons,
    });
  }
  assertSeenAndConfirmed(pluginId, preview, options, {
    unseen: "A current deterministic update preview is required",
    unconfirmed:
      "Permission escalation or incompatible schema/source changes require explicit confirmation",
  });
}

export function assertOrgUpdateGate(
  pluginId: string,
  preview: DcpUpdatePreview,
  options: DcpPluginUpdateOptions | undefined,
): void {
  const { toVersion } = preview;
  if (preview.deprecated) {
    throw new DcpPluginDeprecatedTargetError({
      message: `Deprecated version ${toVersion} cannot be selected for update`,
      pluginId,
      targetVersion: toVersion,
    });
  }
  if (preview.blocked || !preview.policyAllowed || !preview.provenanceVerified) {
    throw new DcpPluginUpdateBlockedError({
      message: `Update to ${toVersion} failed closed because validation, provenance, or install policy did not pass`,
      pluginId,
      reasons: preview.policyReasons,
    });
  }
  assertSeenAndConfirmed(pluginId, preview, options, {
    unseen: "A current deterministic update preview must be supplied before mutation",
    unconfirmed:
      "Permission escalation or incompatible schema/source changes require explicit admin confirmation",
  });
}

function assertSeenAndConfirmed(
  pluginId: string,
  { previewToken, requiresConfirmation }: DcpUpdatePreview,
  options: DcpPluginUpdateOptions | undefined,
  refusals: { readonly unseen: string; readonly unconfirmed: string },
): void {
  const refuse = (message: string) =>
    new DcpPluginUpdateConfirmationRequiredError({ message, pluginId, previewToken });
  if (options?.previewToken !== previewToken) throw refuse(refusals.unseen);
  if (requiresConfirmation && options.confirmRiskyChanges !== true) {
    throw refuse(refusals.unconfirmed);
  }
}
