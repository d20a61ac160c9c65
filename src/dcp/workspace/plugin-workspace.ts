/**
 * A plugin workspace is a folder with drafts of connector plugins, installed plugins, their earlier
 * versions, and an audit file. Several processes can use it at the same time. An object of this
 * class has its own copy of the index, which gets stale, so create a new object for each request.
 */
import { join } from "node:path";
import { Effect } from "effect";
import type { OrgPluginBundleEnvelope } from "../contract/org-plugin-bundle.ts";
import { resolveProvenanceClass } from "../contract/vocabularies.ts";
import type { DcpAgentContext, DcpWorkspaceMetadata } from "../contract/workspace-records.ts";
import {
  createDraftPlugin,
  deletePlugin,
  saveValidationReport,
  updatePluginMetadata,
} from "./drafts.ts";
import type { DcpPluginUpdateOptions } from "./lifecycle/update-gates.ts";
import { installPlugin, previewPluginUpdate } from "./local-install.ts";
import {
  type DcpWorkspaceConfig,
  type OpenWorkspace,
  openWorkspaceMetadata,
} from "./open-workspace.ts";
import { installOrgPluginBundle, previewOrgPluginUpdate } from "./org-install.ts";
import {
  setInstalledPluginEnabled,
  setInstalledPluginPinned,
  uninstallPlugin,
} from "./pin-enable-uninstall.ts";
import {
  draftPath,
  readPluginManifest,
  readPluginMetadata,
  readValidationReport,
  registryPath,
  resolvePluginPath,
} from "./plugin-folders.ts";
import { checkPluginId, sanitizePluginId } from "./plugin-id.ts";
import { rollbackOrgPlugin } from "./rollback.ts";

export class DcpPluginWorkspace {
  readonly #workspace: OpenWorkspace;

  constructor({ root }: DcpWorkspaceConfig, metadata: DcpWorkspaceMetadata) {
    this.#workspace = { root, metadata };
  }

  /** Opens the workspace in the folder `root`, or creates a new one there. */
  static create(config: DcpWorkspaceConfig) {
    return Effect.map(
      openWorkspaceMetadata(config),
      (metadata) => new DcpPluginWorkspace(config, metadata),
    );
  }

  get root(): string {
    return this.#workspace.root;
  }

  get workspaceMetadata(): DcpWorkspaceMetadata {
    return this.#workspace.metadata;
  }

  listDraftPlugins() {
    return [...this.workspaceMetadata.plugins.drafts];
  }

  listInstalledPlugins() {
    return [...this.workspaceMetadata.plugins.installed];
  }

  /** Throws if the id is no valid folder name. So does `getRegistryPluginPath`. */
  getDraftPluginPath(pluginId: string): string {
    return draftPath(this.root, sanitizePluginId(pluginId));
  }

  getRegistryPluginPath(pluginId: string): string {
    return registryPath(this.root, sanitizePluginId(pluginId));
  }

  /** Returns the draft's folder, or the installed plugin's if only that has a `plugin.json`. */
  getPluginPath(pluginId: string) {
    return Effect.map(this.#findFolder(pluginId), (folder) => join(this.root, ...folder));
  }

  readonly #findFolder = this.#onPlugin(({ root }, id) => resolvePluginPath(root, id));

  /** Accepts a manifest that was not decoded yet, such as the content of a draft's file. */
  readonly createDraftPlugin = this.#onPlugin(createDraftPlugin);
  readonly updatePluginMetadata = this.#onPlugin(updatePluginMetadata);
  readonly deletePlugin = this.#onPlugin(deletePlugin);
  readonly saveValidationReport = this.#onPlugin(saveValidationReport);

  readPluginMetadata(pluginId: string) {
    return Effect.flatMap(this.#findFolder(pluginId), (folder) =>
      readPluginMetadata(this.root, folder),
    );
  }

  /** Reads the manifest in the folder that `getPluginPath` returns. */
  readPluginManifest(pluginId: string) {
    return Effect.flatMap(this.#findFolder(pluginId), (folder) =>
      readPluginManifest(this.root, folder),
    );
  }

  readValidationReport(pluginId: string) {
    return Effect.flatMap(this.#findFolder(pluginId), (folder) =>
      readValidationReport(this.root, folder),
    );
  }

  readonly installPlugin = this.#onPlugin(installPlugin);
  readonly previewPluginUpdate = this.#onPlugin(previewPluginUpdate);

  installOrgPluginBundle(bundle: OrgPluginBundleEnvelope, options?: DcpPluginUpdateOptions) {
    return installOrgPluginBundle(this.#workspace, bundle, options);
  }

  previewOrgPluginUpdate(bundle: OrgPluginBundleEnvelope, options?: DcpPluginUpdateOptions) {
    return previewOrgPluginUpdate(this.#workspace, bundle, options);
  }

  readonly setInstalledPluginPinned = this.#onPlugin(setInstalledPluginPinned);
  readonly setInstalledPluginEnabled = this.#onPlugin(setInstalledPluginEnabled);
  /** Goes back to the given version, or to the newest other version that was installed here. */
  readonly rollbackOrgPlugin = this.#onPlugin(rollbackOrgPlugin);
  readonly uninstallPlugin = this.#onPlugin(uninstallPlugin);

  /** Turns an operation into a method, which fails if the plugin's id is no valid folder name. */
  #onPlugin<Rest extends unknown[], A, E, R>(
    operation: (workspace: OpenWorkspace, id: string, ...rest: Rest) => Effect.Effect<A, E, R>,
  ) {
    return (pluginId: string, ...rest: Rest) =>
      Effect.flatMap(checkPluginId(pluginId), (id) => operation(this.#workspace, id, ...rest));
  }

  /** Returns what an agent needs to know about the workspace, and about the given plugin. */
  getAgentContext(pluginId?: string) {
    const { drafts, installed } = this.workspaceMetadata.plugins;
    const context: DcpAgentContext = {
      workspacePath: this.root,
      availablePlugins: [
        ...drafts.map(({ pluginId: id, label, status }) => ({ pluginId: id, label, status })),
        ...installed.map(({ pluginId: id, label }) => ({
          pluginId: id,
          label,
          status: "installed" as const,
        })),
      ],
    };
    if (pluginId === undefined) return Effect.succeed(context);
    return Effect.gen(this, function* () {
      const folder = yield* this.#findFolder(pluginId);
      const metadata = yield* readPluginMetadata(this.root, folder);
      const manifest = yield* readPluginManifest(this.root, folder);
      const validation = yield* readValidationReport(this.root, folder);
      const currentPlugin = {
        pluginId,
        path: join(this.root, ...folder),
        manifest,
        metadata,
        provenanceClass: resolveProvenanceClass(manifest),
        ...(validation && { validation }),
      };
      return { ...context, currentPlugin } satisfies DcpAgentContext;
    });
  }
}
