/*
 * Builds the panel in which the user picks where the agent's model comes from. Reading the mode at
 * the start and saving a new one take the same path: the desktop answers with a mode and its
 * source, the select takes the mode, and the note below words the source.
 */
import type { LocalAgentProviderModeStateSchema } from "../../../src/contract/desktop-contract/local-agent.ts";
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { element, field, panel, result, row } from "./elements.ts";

type ModeState = typeof LocalAgentProviderModeStateSchema.Type;

const SOURCES: Record<ModeState["source"], string> = {
  "env-override":
    "The environment variable HALVEX_DESKTOP_USE_GATEWAY overrides your choice, which is saved for later.",
  stored: "Saved. It applies to new chats.",
  "first-run-resolved": "Nothing has been chosen yet.",
};

export function modelPanel(desktop: DesktopApi): HTMLElement {
  const choice = element(
    "select",
    { id: "provider-mode" },
    new Option("Kelto’s gateway", "gateway"),
    new Option("My own OpenAI or Anthropic account", "byok"),
  );
  const note = element("div", { className: "quiet" });
  const describe = (state: unknown) => {
    const { mode, source } = state as ModeState;
    // The select follows the desktop's answer, which can differ from the option just picked.
    // Setting the value from code fires no change event, so this does not save again.
    choice.value = mode;
    return SOURCES[source];
  };
  const show = (state: Promise<unknown>) => note.replaceChildren(result(state.then(describe)));
  choice.onchange = () =>
    show(desktop.localAgentSetProviderMode({ mode: choice.value as ModeState["mode"] }));
  show(desktop.localAgentGetProviderMode());
  return panel(
    "Model",
    "Where the agent’s model comes from.",
    row(field("Provider mode", choice)),
    note,
  );
}
