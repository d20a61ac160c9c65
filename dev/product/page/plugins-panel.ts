/**
 * Lists all plugins, each with the actions that are possible next, from building a draft to showing
 * its rows.
 */
import type * as Records from "../../../src/contract/desktop-contract/plugins.ts";
import type { DcpUpdatePreview } from "../../../src/dcp/contract/update-preview.ts";
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { element, panel, rowsTable, stateBadge } from "./elements.ts";
import { credentialsPanel, permissionsPanel } from "./plugin-access-panels.ts";
import {
  type Action,
  actionsShownIn,
  refreshingElement,
  listLine,
  type Outcome,
} from "./plugin-actions.ts";
import { pluginLogPanel } from "./plugin-log-panel.ts";

/**
 * The panels appear in this order. `pluginsPanel` can be used above its definition because
 * function declarations are hoisted.
 */
export const pluginPanels = [pluginsPanel, permissionsPanel, credentialsPanel, pluginLogPanel];

type PluginList = typeof Records.DcpPluginListSchema.Type;
type Plugin = typeof Records.DcpPluginSummarySchema.Type;
type Definition = typeof Records.DcpPluginDefinitionSchema.Type;

const ORGANIZATION = "stand-in";
const SHOWN_ROWS = 100;

/**
 * Draws the installed plugins first, then the drafts. The answers stand inside the list here, so
 * each redraw has to put the same element back, or the last result would vanish with the old
 * lines.
 */
function pluginsPanel(desktop: DesktopApi): HTMLElement {
  // Shows the result of the last action. It stands below the plugin of that action, or at the end
  // of the list if that plugin has been removed.
  const answers = element("div", { id: "plugin-answer" });
  const action = actionsShownIn(answers);
  // The id of the line whose button was pressed last. It is kept outside `show` because a refresh
  // replaces the line elements.
  let askedLine = "";
  const line = (plugin: Plugin, buttons: readonly Node[]) => {
    // The status is part of the id, so an installed plugin and a draft with the same plugin id
    // have separate lines.
    const made = listLine(
      `${plugin.visibilityStatus}-${plugin.pluginId}`,
      [plugin.label, describe(plugin), badgeOf(plugin)],
      [...buttons, action("Source", () => showSource(desktop, plugin))],
    );
    // One listener on the line's form serves all its buttons, and the check of the target skips
    // clicks beside them. "Update anyway" stands in the answers, outside this form, so pressing it
    // leaves the answers where they are.
    made.lastElementChild!.addEventListener("click", ({ target }) => {
      if (!(target instanceof HTMLButtonElement)) return;
      askedLine = made.id;
      made.after(answers);
    });
    return made;
  };
  const show = ({ installed, drafts }: PluginList) => {
    const isInstalled = ({ pluginId }: Plugin) =>
      installed.some((other) => other.pluginId === pluginId);
    const lines = [
      ...installed.map((plugin) => line(plugin, installedActions(desktop, action, plugin))),
      ...drafts.map((draft) =>
        line(draft, draftActions(desktop, action, draft, isInstalled(draft))),
      ),
    ];
    // The answers go to the end first, and move up only if their line still exists.
    const list = element("div", {}, ...lines, answers);
    const find = (id: string) => lines.find((other) => other.id === id);
    // Installing a draft turns the line "draft-sales" into "installed-sales". The second search
    // finds it under the new id, so the message stays with its plugin.
    (find(askedLine) ?? find(askedLine.replace(/^draft/, "installed")))?.after(answers);
    return list;
  };
  return panel(
    "Data connectors",
    "They run in a sandbox on this computer, and reach only what you allow.",
    refreshingElement("plugins", () => desktop.listDcpPlugins() as Promise<PluginList>, show),
  );
}

/**
 * Parts that do not apply are filtered out. Version 1.2.0 with a pin and an update gives "1.2.0 ·
 * pinned · draft 1.3.0 exists", and without both just "1.2.0".
 */
function describe({ currentVersion, pinnedVersion, availableUpdateVersion }: Plugin): string {
  const update = availableUpdateVersion && `draft ${availableUpdateVersion} exists`;
  return [currentVersion, pinnedVersion && "pinned", update].filter(Boolean).join(" · ");
}

function badgeOf({ visibilityStatus, enabled, built, validationStatus }: Plugin): HTMLElement {
  if (visibilityStatus === "installed") {
    // A missing value counts as switched on, as it does in `installedActions`.
    return enabled === false
      ? stateBadge("waiting", "switched off")
      : stateBadge("done", "installed");
  }
  // Whether the draft is built matters only until there is a check result. From then on the result
  // decides, and anything but "passed" shows as failed.
  if (validationStatus === undefined)
    return stateBadge("waiting", built ? "draft, built" : "draft");
  return validationStatus === "passed"
    ? stateBadge("running", "draft, checked")
    : stateBadge("failed", "check failed");
}

/**
 * Words the success of a call whose own answer is not needed. A failure passes through, so the
 * text never appears for work that failed.
 */
const saying = (text: string, work: Promise<unknown>) => work.then(() => text);

/**
 * Offers what fits the kind of plugin: the CSV reader has only its own action, a plugin outside
 * the index can only run, and the others can also be switched, pinned, rolled back and removed.
 */
function installedActions(desktop: DesktopApi, action: Action, plugin: Plugin): Node[] {
  const { pluginId, label, enabled = true, pinnedVersion, rollbackTargets = [] } = plugin;
  if (pluginId === "csv-file") return [action("Read a CSV file", () => readCsvFile(desktop))];
  const run = action("Run", () => runPlugin(desktop, plugin));
  if (!plugin.indexed) return [run]; // a plain folder, which is not in the workspace's index
  // This is the state to set: without a pinned version it is true, so the button says "Pin" and
  // the call pins.
  const pinned = pinnedVersion === undefined;
  // Of the versions to go back to, only the last in the list gets a button: "1.0.0" and "1.1.0"
  // give "Back to 1.1.0". An empty list gives none.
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
    ...(mayHaveHiddenDraft(plugin)
      ? [action("Rebuild draft", () => rebuildDraft(desktop, plugin))]
      : []),
    action("Remove", () =>
      saying(`${label} is removed.`, desktop.uninstallDcpPlugin({ pluginId })),
    ),
  ];
}

/**
 * Whether the plugin can have a draft that the desktop's list leaves out. The list shows no draft
 * that has the installed version, and learns a draft's new version only when the draft is checked.
 */
const mayHaveHiddenDraft = ({ provenanceClass, availableUpdateVersion }: Plugin) =>
  provenanceClass === "locally_generated" && availableUpdateVersion === undefined;

/**
 * Builds the draft folder that belongs to an installed plugin. The path is put together here
 * because the list may have no entry for that draft.
 */
async function rebuildDraft(desktop: DesktopApi, plugin: Plugin): Outcome {
  const path = `${plugin.workspaceRoot}/drafts/${plugin.pluginId}`;
  const { pluginVersion } = (await desktop.buildDcpPlugin({ pluginPath: path })) as {
    pluginVersion: string;
  };
  // With equal versions there is no update to offer, so the user gets advice instead of a check.
  if (pluginVersion === plugin.currentVersion) {
    return `The draft has the same version as the installed plugin, ${pluginVersion}. To make an update, increase "pluginVersion" in ${path}/manifest.json.`;
  }
  // The entry at hand describes the installed plugin, so its path and label must be replaced, or
  // the check would be aimed at the installed copy.
  return checkDraft(desktop, { ...plugin, label: `Draft ${pluginVersion}`, path });
}

/**
 * Offers every step at any time and only highlights the one that is due. An installed plugin with
 * the same id turns the last step from "Install" into "Update", which goes through a preview.
 */
function draftActions(
  desktop: DesktopApi,
  action: Action,
  draft: Plugin,
  isInstalled: boolean,
): Node[] {
  const { pluginId, label, path: pluginPath } = draft;
  // As a tuple it has exactly three entries, so the type checker knows that the index below finds
  // a button.
  const steps = [
    action("Build", () => saying(`${label} is built.`, desktop.buildDcpPlugin({ pluginPath }))),
    action("Check", () => checkDraft(desktop, draft)),
    isInstalled
      ? action("Update", () => update(desktop, action, draft))
      : action("Install", () =>
          saying(`${label} is installed.`, desktop.installDcpPlugin({ pluginId })),
        ),
  ] as const;
  // An unbuilt draft gives 0, "Build". A built one gives 1, "Check", until the check has passed,
  // and also after a failed check. Then it gives 2, "Install" or "Update".
  const nextStep = !draft.built ? 0 : draft.validationStatus === "passed" ? 2 : 1;
  steps[nextStep].className = "primary";
  return [
    ...steps,
    action("Delete", () =>
      saying(`The draft of ${label} is deleted.`, desktop.deleteDraftDcpPlugin({ pluginId })),
    ),
  ];
}

/**
 * Returns a sentence if the check passes, and throws the faults otherwise, so that the panel shows
 * them as an error.
 */
async function checkDraft(desktop: DesktopApi, { pluginId, label, path }: Plugin): Outcome {
  const { ok, report } = (await desktop.validateDcpPlugin({
    pluginId,
    pluginPath: path,
  })) as typeof Records.DcpValidatePluginResultSchema.Type;
  if (ok) return `${label} has passed its ${report.checks.length} checks.`;
  // Warnings are listed along with failures, but only when the check as a whole has not passed.
  // Each fault gets a line, with the name of the check where it has no message.
  const faults = report.checks.filter(({ status }) => status === "failed" || status === "warning");
  throw new Error(faults.map(({ name, message }) => message ?? name).join("\n"));
}

/**
 * Asks for a preview first, and installs at once unless the preview calls for consent. In that
 * case the question itself is the result, and its button does the installing.
 */
async function update(desktop: DesktopApi, action: Action, { pluginId, label }: Plugin): Outcome {
  const preview = (await desktop.previewDcpPluginUpdate({
    pluginId,
  })) as DcpUpdatePreview;
  const { fromVersion, toVersion, previewToken, requiresConfirmation, blocked } = preview;
  // Sends the version and the token of the very preview that the user saw, even if consent comes
  // much later. Pressing "Update" again fetches a new preview.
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
  // Consent is not asked for a blocked update. It is sent unconfirmed, and the desktop's reply
  // becomes the answer.
  if (blocked || !requiresConfirmation) return install(false);
  // The button uses the same `action` as the list, so the result of the installation replaces this
  // question.
  return element(
    "div",
    {},
    `Version ${toVersion} differs from ${fromVersion} in ways that need your consent:`,
    element("ul", {}, ...risksOf(preview).map((risk) => element("li", {}, risk))),
    action("Update anyway", () => install(true)),
  );
}

/**
 * Words the changes that need consent. Only what a version gains or loosens is listed, along with
 * breaking changes of the schema; hosts and credentials that it gives up are not.
 */
function risksOf({ permissionDiff, schemaDiff }: DcpUpdatePreview): string[] {
  const { trustTier, sandboxRequired, networkHosts, secretScopes, secretBindings } = permissionDiff;
  // A new credential can appear both as a scope and as a binding. The set names it once, so
  // "token" in both gives one line.
  const credentials = new Set([
    ...secretScopes.added,
    ...secretBindings.added.map(({ key }) => key),
  ]);
  return [
    ...(trustTier.elevated ? [`It asks to be trusted as "${trustTier.to}".`] : []),
    ...(sandboxRequired.relaxed ? ["It no longer asks for the sandbox."] : []),
    ...networkHosts.added.map((host) => `It wants to reach ${host}.`),
    ...[...credentials].map((key) => `It wants the credential "${key}".`),
    ...secretBindings.modified.map(({ key }) => `It uses the credential "${key}" differently.`),
    ...schemaDiff.breakingChangeDetails,
  ];
}

/**
 * Passes the path along with the id, because an installed plugin and its draft can share the id.
 */
async function showSource(desktop: DesktopApi, { pluginId, path }: Plugin): Outcome {
  const { sourceCode } = (await desktop.getDcpPluginDefinition({
    pluginId,
    pluginPath: path,
  })) as Definition;
  return sourceCode === undefined
    ? "It has no source file."
    : element("pre", { className: "rows" }, sourceCode);
}

/**
 * The part of a request that plugin runs and CSV reads have in common. `runPlugin` adds the
 * connector's id and version to it.
 */
const sourceSpec = (sourceKey: string) => ({
  kind: "external_source",
  engine: "external",
  sourceKey,
  input: {},
});

/** Runs the plugin's first source, without input. */
async function runPlugin(desktop: DesktopApi, { pluginId, currentVersion, path }: Plugin): Outcome {
  // The manifest is read first, because the run has to name one of the sources that it declares.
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
  // The table takes its cells by position, so each row is put in the order of the fields: for the
  // fields a and b, { b: 2, a: 1 } becomes [1, 2]. Rows beyond the first 100 are not drawn.
  return rowsTable(
    fields,
    result.rows.slice(0, SHOWN_ROWS).map((values) => fields.map(({ name }) => values[name])),
  );
}

/**
 * Picks a file, binds it to a node, runs the node and reads the result back. The run names only
 * the node and not the file, so the binding has to come first.
 */
async function readCsvFile(desktop: DesktopApi): Outcome {
  const file = (await desktop.selectDcpCsvFile()) as {
    localHandle: string;
    displayName: string;
  } | null;
  if (file === null) return "No file was picked.";
  const nodeRunId = crypto.randomUUID();
  // Each read gets a fresh version id, which keeps its binding apart from earlier ones. The same
  // pair must go to the binding and to the run.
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
  // Reads from the address in the answer, not the one requested above. Only the size is shown,
  // which also proves that the result can be read back.
  const stored = (await desktop.readLocalCacheFile(storageUri)) as Uint8Array;
  const names = fields.map(({ name }) => name).join(", ");
  return `${file.displayName} is in the result cache, ${stored.byteLength} bytes. Rows: ${rowCount}. Columns: ${names}.`;
}
