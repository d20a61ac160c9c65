/**
 * The record of an installation, in the plugin's folder: the permissions that were granted, and the
 * entry file that they apply to.
 */
import { Schema } from "effect";
import { IsoTimestamp } from "./fields.ts";
import { DcpPluginPermissions } from "./permissions.ts";

export const INSTALL_RECORD_FILE = "install-record.json";

export const DcpInstallRecord = Schema.Struct({
  version: Schema.Literal("1.0.0"),
  pluginId: Schema.NonEmptyString,
  pluginVersion: Schema.NonEmptyString,
  installedAt: IsoTimestamp,
  entrypoint: Schema.Struct({
    /** Relative to the plugin's folder. */
    path: Schema.NonEmptyString,
    /** Can start with "sha256:". */
    sha256: Schema.NonEmptyString,
  }),
  permissions: DcpPluginPermissions,
}).annotations({ identifier: "DcpInstallRecord" });
export type DcpInstallRecord = typeof DcpInstallRecord.Type;
