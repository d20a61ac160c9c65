/** The places in a plugin's folder where builds and validations store their results. */

export const BUILD_OUTPUT = ["build", "dist"] as const;
export const ENTRYPOINT = [...BUILD_OUTPUT, "index.mjs"] as const;
export const METAFILE = ["build", "metafile.json"] as const;
export const BUILD_RECORD = ["build", "artifact.json"] as const;
export const REPORT = ["validation", "current", "report.json"] as const;

/** The same places as paths, which bundles and install records contain. */
export const ENTRYPOINT_PATH = ENTRYPOINT.join("/");
export const REPORT_PATH = REPORT.join("/");
