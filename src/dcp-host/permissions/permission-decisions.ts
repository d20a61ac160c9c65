/**
 * What has been granted or denied to each version of a plugin. Every operation reads the file afresh and
 * is synchronous. A decision is replaced by a later one, but never deleted.
 */
import { renameSync } from "node:fs";
import { join } from "node:path";
import { Either, Schema } from "effect";
import { errorMessage } from "../../base/error-cause.ts";
import { readFileIfPresent } from "../../base/read-file-if-present.ts";
import { replaceFileSync } from "../../base/replace-file.ts";
import {
  DcpPluginPermissionActorSchema,
  DcpPluginPermissionDecisionSchema,
  type DcpPluginPermissionGrantInputSchema,
} from "../../contract/desktop-contract/plugin-permissions.ts";
import { dcpHostApplication } from "../application.ts";
import { type DecisionKey, isSameDecisionKey } from "./prompt-refusal.ts";
import type { PermissionDecision } from "../protocol.ts";

type Permission = Pick<DecisionKey, "permissionType" | "resource">;
type Actor = typeof DcpPluginPermissionActorSchema.Type;

export const dcpPermissionDecisionStore = {
  /** Newest first. */
  list(pluginId?: string, pluginVersion?: string): PermissionDecision[] {
    return loadDcpPermissionDecisions()
      .decisions.filter((decision) => decision.pluginId === (pluginId ?? decision.pluginId))
      .filter((decision) => decision.pluginVersion === (pluginVersion ?? decision.pluginVersion))
      .sort(
        (a, b) =>
          b.updatedAt.localeCompare(a.updatedAt) ||
          a.permissionType.localeCompare(b.permissionType) ||
          a.resource.localeCompare(b.resource),
      );
  },

  isGranted(pluginId: string, pluginVersion: string, permission: Permission): boolean {
    return openSlot({ ...permission, pluginId, pluginVersion }).stored?.granted ?? false;
  },

  record(grant: typeof DcpPluginPermissionGrantInputSchema.Type): PermissionDecision {
    const { stored, save } = openSlot(grant);
    const now = new Date().toISOString();
    const grantedAt = stored?.granted ? stored.grantedAt : now;
    return save({ ...grant, granted: true, decidedBy: grant.grantedBy, grantedAt, updatedAt: now });
  },

  revoke(
    pluginId: string,
    pluginVersion: string,
    permission: Permission,
    actor: Actor,
  ): PermissionDecision {
    const { permissionType, resource } = permission;
    const key = { pluginId, pluginVersion, permissionType, resource };
    const { stored, save } = openSlot(key);
    const now = new Date().toISOString();
    return save({
      ...key,
      grantedBy: stored?.grantedBy ?? actor,
      granted: false,
      decidedBy: actor,
      grantedAt: stored?.grantedAt ?? now,
      updatedAt: now,
    });
  },

  /** For a run's decisions: what the user has decided since the snapshot stays, and the answer is false. */
  recordDecisionIfUnchanged(
    decision: PermissionDecision,
    snapshot: PermissionDecision | undefined,
  ): boolean {
    const { stored, save } = openSlot(decision);
    const isUnchanged =
      stored && snapshot ? sameDcpPermissionDecision(stored, snapshot) : stored === snapshot;
    if (isUnchanged) save(decision);
    return isUnchanged;
  },
};

const sameDcpPermissionDecision = Schema.equivalence(DcpPluginPermissionDecisionSchema);

function decisionsPath(): string {
  return join(
    dcpHostApplication().desktop.app.folders.userData,
    "dcp-permissions",
    "decisions.json",
  );
}

/** The decision under one key, and the way to replace it. A file that cannot be read is then put aside. */
function openSlot(key: DecisionKey) {
  const { decisions, isUnreadable } = loadDcpPermissionDecisions();
  return {
    stored: decisions.find((decision) => isSameDecisionKey(decision, key)),
    save: (decision: PermissionDecision): PermissionDecision => {
      const path = decisionsPath();
      const others = decisions.filter((other) => !isSameDecisionKey(other, key));
      if (isUnreadable) renameSync(path, `${path}.unreadable-${Date.now()}`);
      replaceFileSync(
        path,
        JSON.stringify({ version: 1, decisions: [...others, decision] }, null, 2),
      );
      return decision;
    },
  };
}

const StoredDecisions = Schema.parseJson(
  Schema.Struct({ version: Schema.Literal(1), decisions: Schema.Array(Schema.Unknown) }),
);

/** Early files held only grants. */
const StoredDecision = Schema.Struct({
  ...DcpPluginPermissionDecisionSchema.fields,
  granted: Schema.optionalWith(Schema.Boolean, { default: () => true }),
  decidedBy: Schema.optional(DcpPluginPermissionActorSchema),
});

function loadDcpPermissionDecisions(): { decisions: PermissionDecision[]; isUnreadable: boolean } {
  try {
    const text = readFileIfPresent(decisionsPath())?.toString();
    const stored = text === undefined ? [] : Schema.decodeSync(StoredDecisions)(text).decisions;
    return { decisions: stored.flatMap(decodeDecision), isUnreadable: false };
  } catch (error) {
    console.warn("[dcp-permissions] Failed to load DCP permission decisions:", errorMessage(error));
    return { decisions: [], isUnreadable: true };
  }
}

function decodeDecision(stored: unknown, index: number): PermissionDecision[] {
  const decoded = Schema.decodeUnknownEither(StoredDecision)(stored);
  if (Either.isRight(decoded)) {
    const decision = decoded.right;
    return [{ ...decision, decidedBy: decision.decidedBy ?? decision.grantedBy }];
  }
  const warning = `[dcp-permissions] Ignoring invalid permission decision at index ${index}:`;
  console.warn(warning, decoded.left.message);
  return [];
}
