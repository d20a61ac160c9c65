/** The panels for the permissions of plugins, and for the credentials that plugins use. */
import type { DcpPluginPermissionDecisionSchema } from "../../../src/contract/desktop-contract/plugin-permissions.ts";
import type { DcpLocalSecretSummarySchema } from "../../../src/contract/desktop-contract/plugin-secrets.ts";
import type {
  DcpPluginListSchema,
  DcpPluginSecretBindingSchema,
} from "../../../src/contract/desktop-contract/plugins.ts";
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { element, panel, stateBadge } from "./elements.ts";
import {
  type Action,
  actionsShownIn,
  refreshingElement,
  listLine,
  nothingYet,
} from "./plugin-actions.ts";

type Decision = typeof DcpPluginPermissionDecisionSchema.Type;
type Secret = typeof DcpLocalSecretSummarySchema.Type;
type PluginList = typeof DcpPluginListSchema.Type;

/**
 * Names the user as the one who decides, in grants and revocations alike. A refusal whose actor
 * type is "system" is worded as "not allowed yet" instead of "denied".
 */
const USER = { actorType: "user" };

/**
 * Lists the decisions, each with one button that turns the decision around. The answers stand
 * outside the list, so the refresh that follows an action redraws the list without wiping the
 * message.
 */
export function permissionsPanel(desktop: DesktopApi): HTMLElement {
  const answers = element("div", { id: "permission-answer" });
  const action = actionsShownIn(answers);
  const line = ({
    pluginId,
    pluginVersion,
    permissionType,
    resource,
    granted,
    decidedBy,
  }: Decision) =>
    listLine(
      `permission-${pluginId}-${pluginVersion}-${resource}`,
      [
        resource,
        `${permissionType}, for ${pluginId} ${pluginVersion}`,
        granted
          ? stateBadge("done", "allowed")
          : stateBadge("failed", decidedBy.actorType === "system" ? "not allowed yet" : "denied"),
      ],
      [
        action(granted ? "Deny" : "Allow", async () => {
          // This is the state that the line was drawn with, so the call matches the button's label
          // even if an agent has changed the decision since.
          if (granted)
            await desktop.revokeDcpPluginPermission(
              pluginId,
              pluginVersion,
              permissionType,
              resource,
              USER,
            );
          else
            await desktop.grantDcpPluginPermission({
              pluginId,
              pluginVersion,
              permissionType,
              resource,
              grantedBy: USER,
            });
          // The value still dates from before the call, so a permission that was granted reads "no
          // longer" here.
          return `${pluginId} may ${granted ? "no longer" : "now"} reach ${resource}.`;
        }),
      ],
    );
  const list = refreshingElement(
    "permissions",
    () => desktop.listDcpPluginPermissions() as Promise<Decision[]>,
    (decisions) =>
      decisions.length === 0
        ? nothingYet("No plugin has asked for anything yet.")
        : element("div", {}, ...decisions.map(line)),
  );
  return panel("Permissions", "Each decision applies to one version of a plugin.", list, answers);
}

/**
 * Shows one line for each credential that a plugin declares, whether or not a value is stored for
 * it. The stored secrets only decide which controls and which badge a line gets.
 */
export function credentialsPanel(desktop: DesktopApi): HTMLElement {
  const answers = element("div", { id: "credential-answer" });
  const action = actionsShownIn(answers);
  // Unsaved input, by plugin and key. A refresh of the list would otherwise clear it.
  const typed = new Map<string, string>();
  // A line needs both the plugin's declaration and the stored secret, so the two lists are read
  // together. If either read fails, the error takes the place of the whole list.
  const read = () =>
    Promise.all([desktop.listDcpPlugins(), desktop.listDcpLocalSecrets()]) as Promise<
      [PluginList, Secret[]]
    >;
  const list = refreshingElement("credentials", read, ([{ installed, drafts }, secrets]) => {
    // An installed plugin and its draft can share an id. The later entry wins in a map, so the
    // draft's label, credentials and hosts are used then, and the credentials are not listed
    // twice.
    const plugins = new Map([...installed, ...drafts].map((plugin) => [plugin.pluginId, plugin]));
    const lines = [...plugins.values()].flatMap(
      ({ pluginId, label, secretBindings = [], networkHosts }) =>
        secretBindings.map((binding) => {
          // Both parts must match, because two plugins may use the same key for different
          // credentials.
          const secret = secrets.find(
            (stored) => stored.pluginId === pluginId && stored.secretKey === binding.key,
          );
          const controls = secret
            ? storedControls(desktop, action, secret, networkHosts)
            : missingControls(desktop, action, pluginId, binding, typed);
          const state = secret
            ? stateBadge("done", "saved")
            : stateBadge("waiting", binding.required ? "required" : "optional");
          return listLine(
            `credential-${pluginId}`,
            [binding.label, `for ${label}`, state],
            controls,
          );
        }),
    );
    return lines.length === 0 ? nothingYet("No plugin needs one.") : element("div", {}, ...lines);
  });
  const purpose =
    "The system's keyring protects them. An administrator decides which hosts may receive them.";
  return panel("Credentials", purpose, list, answers);
}

/**
 * Makes the field and the button for a credential that has no stored value. The text lives in the
 * panel's map, not in the field, so the field that a refresh creates starts with what was typed
 * before.
 */
function missingControls(
  desktop: DesktopApi,
  action: Action,
  pluginId: string,
  { key, label }: typeof DcpPluginSecretBindingSchema.Type,
  typed: Map<string, string>,
): Node[] {
  const name = `${pluginId}/${key}`;
  const input = element("input", {
    type: "password",
    ariaLabel: label,
    placeholder: label,
    autocomplete: "off",
    value: typed.get(name) ?? "",
  });
  input.oninput = () => typed.set(name, input.value);
  const save = action("Save", async () => {
    // Spaces around the value are dropped, so " abc " is saved as "abc", and a field with nothing
    // but spaces counts as empty. The error thrown below appears among the panel's answers like a
    // failure of the desktop.
    const value = typed.get(name)?.trim();
    if (!value) throw new Error(`Enter the ${label} first.`);
    await desktop.upsertDcpLocalSecret({ pluginId, secretKey: key, label, value });
    // This runs only after a successful save, so a failed one keeps the text for another try.
    typed.delete(name);
    return `${label} is saved.`;
  });
  return [input, save];
}

/**
 * Makes one button for each host that the plugin names, and one that forgets the secret. The
 * secret is addressed by its handle here, not by plugin and key.
 */
function storedControls(
  desktop: DesktopApi,
  action: Action,
  secret: Secret,
  hosts: readonly string[],
): Node[] {
  const { handle, label, hostApprovals } = secret;
  const hostButtons = hosts.map((host) => {
    // This is the state to set, not the present one. A host without an approval gives true, so its
    // button says "Approve" and the call sends true.
    const approved = !hostApprovals.some((approval) => approval.host === host);
    return action(`${approved ? "Approve" : "Withdraw"} ${host}`, async () => {
      await desktop.setDcpSecretHostApproval({ handle, host, approved });
      return `${host} may ${approved ? "now" : "no longer"} see ${label}.`;
    });
  });
  const forget = action("Forget", async () => {
    await desktop.removeDcpLocalSecret({ handle });
    return `${label} is forgotten.`;
  });
  return [...hostButtons, forget];
}
