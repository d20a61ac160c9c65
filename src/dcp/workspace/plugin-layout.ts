/** Where a plugin's folder holds what its build and its validation leave. */

export const BUILD_OUTPUT = ["build", "dist"] as const;
export const ENTRYPOINT = [...BUILD_OUTPUT, "index.mjs"] as const;
export const METAFILE = ["build", "metafile.json"] as const;
export const BUILD_RECORD = ["build", "artifact.json"] as const;
export const REPORT = ["validation", "current", "report.json"] as const;

/** As bundles and install records name them. */
export const ENTRYPOINT_PATH = ENTRYPOINT.join("/");
export const REPORT_PATH = REPORT.join("/");
