/** Finds the secrets that a plugin needs, even in a manifest that has not been validated yet. */
import { isNonEmptyString, listOrEmpty, recordOrEmpty } from "../../base/untyped-values.ts";
import type { DcpPluginSecretBindingSchema } from "../../contract/desktop-contract/plugins.ts";
import type { DcpPluginManifest } from "./plugin-manifest.ts";

type BindingSummary = typeof DcpPluginSecretBindingSchema.Type;

/** Leaves out invalid bindings. */
export function dcpPluginSecretBindings(manifest: unknown): BindingSummary[] {
  const bindings = recordOrEmpty(recordOrEmpty(manifest)["trust"])["secretBindings"];
  return listOrEmpty(bindings).flatMap((binding) => normalizeSecretBindingSummary(binding) ?? []);
}

/** Older plugins have no bindings, and list their secrets in their permissions. */
export function dcpPluginRuntimeSecretKeys(manifest: DcpPluginManifest): string[] {
  const { permissions, allowedSecretScopes } = manifest.trust;
  const bound = injectedBindings(manifest).map(({ key }) => key);
  return [...new Set(bound.length > 0 ? bound : [...permissions.secrets, ...allowedSecretScopes])];
}

/** Returns the labels of the secrets that the user must still enter before the plugin can run. */
export function missingRequiredDcpSecretLabels(
  manifest: unknown,
  configuredKeys: readonly string[],
): string[] {
  return injectedBindings(manifest)
    .filter(({ required, provider }) => required && provider === "desktop_secure_storage")
    .filter(({ key }) => !configuredKeys.includes(key))
    .map(({ label }) => label);
}

function injectedBindings(manifest: unknown): BindingSummary[] {
  return dcpPluginSecretBindings(manifest).filter(
    ({ valuePolicy }) => valuePolicy === "runtime_injection",
  );
}

function normalizeSecretBindingSummary(value: unknown): BindingSummary | undefined {
  const { key, label, provider, visibility, valuePolicy, required, ...rest } = recordOrEmpty(value);
  const { description, scopes, envVar, connectionKind } = rest;
  if (!isNonEmptyString(key) || !isNonEmptyString(label) || typeof required !== "boolean")
    return undefined;
  if (
    !isNonEmptyString(provider) ||
    !isNonEmptyString(visibility) ||
    !isNonEmptyString(valuePolicy)
  )
    return undefined;
  return {
    key,
    label,
    ...(isNonEmptyString(description) && { description }),
    scopes: listOrEmpty(scopes).filter(isNonEmptyString),
    provider,
    visibility,
    valuePolicy,
    required,
    ...(isNonEmptyString(envVar) && { envVar }),
    ...(isNonEmptyString(connectionKind) && { connectionKind }),
  };
}
