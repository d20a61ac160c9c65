/** Where an agent came from: the program that started its chat, and how its runtime was chosen. */

/** The program in which a chat was started: the values of `sourceSurface`. */
export const CLIENT_SURFACES = ["desktop", "web", "cli", "agent", "internal", "unknown"] as const;

/** How the chat's runtime was chosen: the values of `runtimeRequestSource`. */
export const MODEL_SELECTION_SOURCES = [
  "explicit_user_selection",
  "policy_default",
  "preset_default",
  "inherited_runtime",
  "legacy_hint",
] as const;
