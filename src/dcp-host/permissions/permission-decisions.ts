/**
 * Stores which permissions were granted or denied to each version of a plugin. Each operation is
 * synchronous and reads the file again. A decision stays until a newer one on the same access
 * replaces it.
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
import type { PermissionDecision } from "../protocol.ts";
import { type DecisionKey, isSameDecisionKey } from "./consent-check.ts";

type Permission = Pick<DecisionKey, "permissionType" | "resource">;
type Actor = typeof DcpPluginPermissionActorSchema.Type;

export const dcpPermissionDecisionStore = {
  /** Returns the newest decision first. */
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

  find(key: DecisionKey): PermissionDecision | undefined {
    return openDecision(key).stored;
  },

  isGranted(pluginId: string, pluginVersion: string, permission: Permission): boolean {
    return this.find({ ...permission, pluginId, pluginVersion })?.granted ?? false;
  },

  record(grant: typeof DcpPluginPermissionGrantInputSchema.Type): PermissionDecision {
    const { stored, save } = openDecision(grant);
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
    const { stored, save } = openDecision(key);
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

  /**
   * Stores a decision that was made in a run, and returns true. If the stored decision has changed
   * since the run read it as `snapshot`, does nothing and returns false.
   */
  recordDecisionIfUnchanged(
    decision: PermissionDecision,
    snapshot: PermissionDecision | undefined,
  ): boolean {
    return this.recordDecisionsIfUnchanged([decision], snapshot ? [snapshot] : []) > 0;
  },

  /** Like `recordDecisionIfUnchanged`, for all decisions of a run. Returns how many were stored. */
  recordDecisionsIfUnchanged(
    decisions: readonly PermissionDecision[],
    snapshot: readonly PermissionDecision[],
  ): number {
    const store = loadDcpPermissionDecisions();
    const find = (list: readonly PermissionDecision[], key: DecisionKey) =>
      list.find((decision) => isSameDecisionKey(decision, key));
    const unchanged = decisions.filter((decision) => {
      const [stored, before] = [find(store.decisions, decision), find(snapshot, decision)];
      return stored && before ? sameDcpPermissionDecision(stored, before) : stored === before;
    });
    if (unchanged.length > 0) saveDecisions(store, unchanged);
    return unchanged.length;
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

/** Returns the stored decision with this key, and a function that replaces it. */
function openDecision(key: DecisionKey) {
  const store = loadDcpPermissionDecisions();
  return {
    stored: store.decisions.find((decision) => isSameDecisionKey(decision, key)),
    save: (decision: PermissionDecision): PermissionDecision => {
      saveDecisions(store, [decision]);
      return decision;
    },
  };
}

/**
 * Each added decision replaces the stored one with the same key. An unreadable file is renamed
 * first, not overwritten.
 */
function saveDecisions(store: LoadedDecisions, added: readonly PermissionDecision[]): void {
  const path = decisionsPath();
  const kept = new Map(store.decisions.map((decision) => [keyText(decision), decision]));
  for (const decision of added) {
    kept.delete(keyText(decision)); // moves the decision to the end
    kept.set(keyText(decision), decision);
  }
  if (store.isUnreadable) renameSync(path, `${path}.unreadable-${Date.now()}`);
  replaceFileSync(path, JSON.stringify({ version: 1, decisions: [...kept.values()] }, null, 2));
}

const keyText = ({ pluginId, pluginVersion, permissionType, resource }: DecisionKey) =>
  JSON.stringify([pluginId, pluginVersion, permissionType, resource]);

interface LoadedDecisions {
  readonly decisions: readonly PermissionDecision[];
  readonly isUnreadable: boolean;
}

const StoredDecisions = Schema.parseJson(
  Schema.Struct({ version: Schema.Literal(1), decisions: Schema.Array(Schema.Unknown) }),
);

/** Files of early versions hold only grants, without `granted` and `decidedBy`. */
const StoredDecision = Schema.Struct({
  ...DcpPluginPermissionDecisionSchema.fields,
  granted: Schema.optionalWith(Schema.Boolean, { default: () => true }),
  decidedBy: Schema.optional(DcpPluginPermissionActorSchema),
});

function loadDcpPermissionDecisions(): LoadedDecisions {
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
