/**
 * Lists the credentials that a person provides, so that a plugin can load live data. Some are
 * optional. "HITL" in the names means "human in the loop".
 */
import type { DcpPluginManifest } from "../../contract/plugin-manifest.ts";

export interface HitlRequirement {
  readonly type: "environment" | "oauth_connection" | "secret_binding";
  readonly key: string;
  readonly label: string;
  readonly required: boolean;
  readonly sourceKeys: readonly string[];
}

export function collectHitlRequirements({
  auth,
  sources,
  trust,
}: DcpPluginManifest): HitlRequirement[] {
  const allSources = sources.map(({ sourceKey }) => sourceKey);
  const requirements = (trust.secretBindings ?? []).map((binding): HitlRequirement => {
    const { key, label, required, scopes, envVar, connectionKind } = binding;
    const scoped = allSources.filter((sourceKey) => scopes.includes(sourceKey));
    const common = { label, required, sourceKeys: scoped.length > 0 ? scoped : allSources };
    if (envVar) return { type: "environment", key: envVar, ...common };
    if (connectionKind) return { type: "oauth_connection", key: connectionKind, ...common };
    return { type: "secret_binding", key, ...common };
  });
  const require = (type: HitlRequirement["type"], key: string, label: string) => {
    if (requirements.some((requirement) => requirement.key === key)) return;
    requirements.push({ type, key, label, required: true, sourceKeys: allSources });
  };
  if (auth.type === "connection") {
    for (const kind of auth.connectionKinds) {
      require("oauth_connection", kind, `${kind} connection`);
    }
  }
  if (auth.type === "inline") {
    for (const key of auth.secretKeys) require("secret_binding", key, key);
  }
  return requirements;
}
