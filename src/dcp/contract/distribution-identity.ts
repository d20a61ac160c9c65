/** Checks the id and the version of a plugin, as required for sharing it between desktops. */

export function isSafeDistributionPluginId(pluginId: string): boolean {
  return /^[A-Za-z0-9](?:[A-Za-z0-9._-]*[A-Za-z0-9])?$/.test(pluginId);
}

/** Checks a version against Semantic Versioning 2.0.0. */
export function isSemanticVersion(version: string): boolean {
  return SEMANTIC_VERSION.test(version);
}

const SEMANTIC_VERSION =
  /^(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)(?:-(?:0|[1-9]\d*|\d*[A-Za-z-][0-9A-Za-z-]*)(?:\.(?:0|[1-9]\d*|\d*[A-Za-z-][0-9A-Za-z-]*))*)?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$/;
