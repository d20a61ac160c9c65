/** How a plugin and its version must be named before they may travel between desktops. */

export function isSafeDistributionPluginId(pluginId: string): boolean {
  return /^[A-Za-z0-9](?:[A-Za-z0-9._-]*[A-Za-z0-9])?$/.test(pluginId);
}

/** As Semantic Versioning 2.0.0 defines a version. */
export function isSemanticVersion(version: string): boolean {
  return SEMANTIC_VERSION.test(version);
}

const SEMANTIC_VERSION =
  /^(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)(?:-(?:0|[1-9]\d*|\d*[A-Za-z-][0-9A-Za-z-]*)(?:\.(?:0|[1-9]\d*|\d*[A-Za-z-][0-9A-Za-z-]*))*)?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$/;
