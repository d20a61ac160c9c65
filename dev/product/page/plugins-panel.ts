/** Every plugin with what can be done to it next, from the draft to its rows. */
import type * as Records from "../../../src/contract/desktop-contract/plugins.ts";
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { element, panel, row, rowsTable, stateBadge } from "./elements.ts";
import { credentialsPanel, permissionsPanel } from "./plugin-access-panels.ts";
import { type Action, actionsShownIn, keptFresh, type Outcome } from "./plugin-actions.ts";
import { pluginLogPanel } from "./plugin-log-panel.ts";

export const pluginPanels = [pluginsPanel, permissionsPanel, credentialsPanel, pluginLogPanel];

type PluginList = typeof Records.DcpPluginListSchema.Type;
type Plugin = typeof Records.DcpPluginSummarySchema.Type;
type Definition = typeof Records.DcpPluginDefinitionSchema.Type;

const ORGANIZATION = "stand-in";
const SHOWN_ROWS = 100;

function pluginsPanel(desktop: DesktopApi): HTMLElement {
  const answers = element("div", { id: "plugin-answer" });
  const line = (plugin: Plugin, buttons: (action: Action) => Node[]) => {
    const action = actionsShownIn(answers, plugin.label);
    return element(
      "div",
      { className: "work", id: `${plugin.visibilityStatus}-${plugin.pluginId}` },
      row(
        element("strong", {}, plugin.label),
        element("span", {}, describe(plugin)),
        badgeOf(plugin),
        ...buttons(action),
        action("Source", () => showSource(desktop, plugin)),
      ),
    );
  };
  const list = keptFresh("plugins", async () => {
    const { installed, drafts } = (await desktop.listDcpPlugins()) as PluginList;
    const installedAs = ({ pluginId }: Plugin) =>
      installed.find((other) => other.pluginId === pluginId);
    return element(
      "div",
      {},
      ...installed.map((plugin) =>
        line(plugin, (action) => installedActions(desktop, action, plugin)),
      ),
      ...drafts.map((draft) =>
        line(draft, (action) => draftActions(desktop, action, draft, installedAs(draft))),
      ),
    );
  });
  return panel(
    "Data connectors",
    "They run in a sandbox on this computer, and reach only what you allow.",
    list,
    answers,
  );
}

function describe({ currentVersion, pinnedVersion, availableUpdateVersion }: Plugin): string {
  const update = availableUpdateVersion && `draft ${availableUpdateVersion} exists`;
  return [currentVersion, pinnedVersion && "pinned", update].filter(Boolean).join(" · ");
}

function badgeOf({ visibilityStatus, enabled, built, validationStatus }: Plugin): HTMLElement {
  if (visibilityStatus === "installed") {
    return enabled === false
      ? stateBadge("waiting", "switched off")
      : stateBadge("done", "installed");
  }
  if (validationStatus === undefined)
    return stateBadge("waiting", built ? "draft, built" : "draft");
  return validationStatus === "passed"
    ? stateBadge("running", "draft, checked")
    : stateBadge("failed", "check not passed");
}

const saying = (text: string, work: Promise<unknown>) => work.then(() => text);

function installedActions(desktop: DesktopApi, action: Action, plugin: Plugin): Node[] {
  const { pluginId, label, enabled = true, pinnedVersion, rollbackTargets = [] } = plugin;
  if (pluginId === "csv-file") return [action("Read a CSV file", () => readCsvFile(desktop))];
  const run = action("Run", () => runPlugin(desktop, plugin));
  if (!plugin.indexed) return [run]; // a plain folder, of which the workspace keeps no record
  const pinned = pinnedVersion === undefined;
  return [
    run,
    action(enabled ? "Switch off" : "Switch on", () =>
      saying(
        `${label} is switched ${enabled ? "off" : "on"}.`,
        desktop.setDcpPluginEnabled({ pluginId, enabled: !enabled }),
      ),
    ),
    action(pinned ? "Pin" : "Unpin", () =>
      saying(
        `${label} ${pinned ? "stays at this version" : "may be updated"}.`,
        desktop.setDcpPluginPinned({ pluginId, pinned }),
      ),
    ),
    ...rollbackTargets
      .slice(-1)
      .map((version) =>
        action(`Back to ${version}`, () =>
          saying(
            `${label} is at ${version} again.`,
            desktop.rollbackDcpPlugin({ pluginId, version, reason: "Asked for in the window" }),
          ),
        ),
      ),
    action("Remove", () =>
      saying(`${label} is removed.`, desktop.uninstallDcpPlugin({ pluginId })),
    ),
  ];
}

function draftActions(
  desktop: DesktopApi,
  action: Action,
  draft: Plugin,
  installed: Plugin | undefined,
): Node[] {
  const { pluginId, label, path: pluginPath } = draft;
  return [
    action("Build", () => saying(`${label} is built.`, desktop.buildDcpPlugin({ pluginPath }))),
    action("Check", () => checkDraft(desktop, draft)),
    installed
      ? action("Update", () => update(desktop, action, draft))
      : action("Install", () =>
          saying(`${label} is installed.`, desktop.installDcpPlugin({ pluginId })),
        ),
    action("Delete", () =>
      saying(`The draft of ${label} is deleted.`, desktop.deleteDraftDcpPlugin({ pluginId })),
    ),
  ];
}

async function checkDraft(desktop: DesktopApi, { pluginId, label, path }: Plugin): Outcome {
  const { ok, report } = (await desktop.validateDcpPlugin({
    pluginId,
    pluginPath: path,
  })) as typeof Records.DcpValidatePluginResultSchema.Type;
  if (ok) return `${label} has passed its ${report.checks.length} checks.`;
  const faults = report.checks.filter(({ status }) => status === "failed" || status === "warning");
  throw new Error(faults.map(({ name, message }) => message ?? name).join("\n"));
}

async function update(desktop: DesktopApi, action: Action, { pluginId, label }: Plugin): Outcome {
  const preview = (await desktop.previewDcpPluginUpdate({
    pluginId,
  })) as typeof Records.DcpUpdatePreview.Type;
  const {
    fromVersion,
    toVersion,
    previewToken,
    requiresConfirmation,
    blocked,
    permissionDiff,
    schemaDiff,
  } = preview;
  const install = (confirmRiskyChanges: boolean) =>
    saying(
      `${label} is updated to ${toVersion}.`,
      desktop.installDcpPlugin({
        pluginId,
        expectedCurrentVersion: fromVersion,
        previewToken,
        confirmRiskyChanges,
      }),
    );
  if (blocked || !requiresConfirmation) return install(false);
  return element(
    "div",
    {},
    `${toVersion} asks for more rights or changes its columns:`,
    element("pre", {}, JSON.stringify({ permissionDiff, schemaDiff }, null, 2)),
    action("Update all the same", () => install(true)),
  );
}

async function showSource(desktop: DesktopApi, { pluginId, path }: Plugin): Outcome {
  const { sourceCode } = (await desktop.getDcpPluginDefinition({
    pluginId,
    pluginPath: path,
  })) as Definition;
  return sourceCode === undefined
    ? "It has no source file."
    : element("pre", { className: "rows" }, sourceCode);
}

const sourceSpec = (sourceKey: string) => ({
  kind: "external_source",
  engine: "external",
  sourceKey,
  input: {},
});

/** Its first source, without input. */
async function runPlugin(desktop: DesktopApi, { pluginId, currentVersion, path }: Plugin): Outcome {
  const { manifestJson = "{}" } = (await desktop.getDcpPluginDefinition({
    pluginId,
    pluginPath: path,
  })) as Definition;
  const { sources } = JSON.parse(manifestJson) as { sources?: { sourceKey: string }[] };
  const { result } = (await desktop.executeDcpPluginInSandbox({
    pluginId,
    pluginVersion: currentVersion,
    orgId: ORGANIZATION,
    spec: {
      ...sourceSpec(sources?.[0]?.sourceKey ?? ""),
      connectorId: pluginId,
      connectorVersion: currentVersion,
    },
  })) as {
    result: {
      rows: Record<string, unknown>[];
      schema: { fields: { name: string; type: string }[] };
    };
  };
  const { fields } = result.schema;
  return rowsTable(
    fields,
    result.rows.slice(0, SHOWN_ROWS).map((values) => fields.map(({ name }) => values[name])),
  );
}

async function readCsvFile(desktop: DesktopApi): Outcome {
  const file = (await desktop.selectDcpCsvFile()) as {
    localHandle: string;
    displayName: string;
  } | null;
  if (file === null) return "No file was picked.";
  const nodeRunId = crypto.randomUUID();
  const node = { nodeId: "csv", versionId: nodeRunId };
  await desktop.bindDcpCsvNode({
    localHandle: file.localHandle,
    organizationId: ORGANIZATION,
    ...node,
  });
  const { rowCount, fields, storageUri } = (await desktop.executeLocalDcpNode({
    ...node,
    nodeRunId,
    orgId: ORGANIZATION,
    storageUri: `halvex-local-cache://${nodeRunId}.parquet`,
    spec: sourceSpec("local"),
  })) as typeof Records.DcpExecuteLocalNodeResultSchema.Type;
  const stored = (await desktop.readLocalCacheFile(storageUri)) as Uint8Array;
  const names = fields.map(({ name }) => name).join(", ");
  return `${file.displayName} is in the result cache, ${stored.byteLength} bytes. Rows: ${rowCount}. Columns: ${names}.`;
}
