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

/** The same for `src/agent/`, but not for tests. All may also import the files directly in it. */
const AGENT_LAYERS = [
  ["server"],
  ["accounts", "plugins", "turn"],
  ["datasets"],
  ["runtimes"],
  ["pi"],
  ["opencode"],
  ["providers"],
  ["work-dir"],
  ["prompts"],
  ["context"],
  ["cloud", "skills"],
];

const inside = (name) => `^src/${name}/`;
const rule = (name, from, to) => ({ name, severity: "error", from, to });

/** Returns a rule for each folder of `layers` in `parent`, which begins with `^src/`. */
const importsFromBelow = (layers, parent, exceptions = {}) =>
  layers.flatMap((layer, depth) =>
    layer.map((name) =>
      rule(
        `${name}-imports-from-below`,
        { path: `${parent}${name}/`, pathNot: exceptions.from ?? [] },
        {
          path: parent,
          pathNot: [
            ...[name, ...layers.slice(depth + 1).flat()].map((each) => `${parent}${each}/`),
            ...(exceptions.to ?? []),
          ],
        },
      ),
    ),
  );

module.exports = {
  forbidden: [
    rule("no-cycles", { pathNot: "/generated/" }, { circular: true }),
    ...importsFromBelow(LAYERS, "^src/"),
    ...importsFromBelow(AGENT_LAYERS, "^src/agent/", {
      from: ["\\.test\\.ts$"],
      to: ["^src/agent/[^/]+$"],
    }),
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
