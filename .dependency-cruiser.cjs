/** Folders of `src/`. Each may import only from itself and from folders in the lines below. */
const LAYERS = [
  ["main"],
  ["agent", "warehouse", "dcp-host"],
  ["sql-analysis"],
  ["mutators"],
  ["agent-rpc"],
  ["dcp", "sql", "shared"],
  ["window-bridge"],
  ["contract"],
  ["platform"],
  ["base"],
];

const inside = (name) => `^src/${name}/`;
const rule = (name, from, to) => ({ name, severity: "error", from, to });

module.exports = {
  forbidden: [
    rule("no-cycles", { pathNot: "/generated/" }, { circular: true }),
    ...LAYERS.flatMap((layer, depth) =>
      layer
        .filter((name) => name !== "window-bridge")
        .map((name) =>
          rule(
            `${name}-imports-from-below`,
            { path: inside(name) },
            { path: "^src/", pathNot: [name, ...LAYERS.slice(depth + 1).flat()].map(inside) },
          ),
        ),
    ),
    rule(
      "window-bridge-imports-contract-and-base-only",
      { path: "^src/window-bridge/" },
      { path: "^(src|dev)/", pathNot: "^src/(window-bridge|contract|base)/" },
    ),
    rule(
      "entry-files-choose-the-desktop",
      { path: "^src/", pathNot: "^src/(platform/|main/main\\.ts$)|\\.test\\.ts$" },
      { path: "^src/platform/(chromium|testing)/" },
    ),
    rule(
      "only-synced-data-loads-the-sync-client",
      { path: "^src/shared/(?!sync/)", pathNot: "\\.test\\.ts$" },
      { path: "^(src/shared/sync|node_modules/@rocicorp)/", dependencyTypesNot: ["type-only"] },
    ),
    rule(
      "the-application-loads-no-first-party-connector",
      { path: "^src/", pathNot: "^src/dcp/connectors/" },
      { path: "^src/dcp/connectors/" },
    ),
    rule(
      "the-product-needs-no-dev-files",
      { path: "^src/", pathNot: "\\.test\\.ts$" },
      { path: "^dev/" },
    ),
  ],
  options: {
    tsConfig: { fileName: "tsconfig.json" },
    tsPreCompilationDeps: true,
    doNotFollow: { path: "node_modules" },
  },
};
