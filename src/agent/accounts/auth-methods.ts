/**
 * Reads OpenCode's list of ways to sign in to a provider, and keeps only what the settings can
 * show.
 */
import { isObjectRecord } from "../../base/untyped-values.ts";
import type { LocalAgentAuthMethodSchema } from "../../contract/desktop-contract/local-agent.ts";

export type ProviderAuthMethod = typeof LocalAgentAuthMethodSchema.Type;
type Prompt = NonNullable<ProviderAuthMethod["prompts"]>[number];
type Inputs = Readonly<Record<string, string>>;

/**
 * Damaged or unknown entries are dropped without an error, so one bad entry does not hide the
 * others.
 */
export function parseProviderAuthMethods(value: unknown): ProviderAuthMethod[] {
  return recordsOf(value).flatMap(({ type, label, prompts: listed }) => {
    if ((type !== "oauth" && type !== "api") || !isText(label) || label === "") return [];
    const prompts = recordsOf(listed).flatMap(parsePrompt);
    // If no prompt survives, the key `prompts` is left out instead of being an empty list.
    return [{ type, label, ...(prompts.length > 0 && { prompts }) }];
  });
}

/**
 * Returns the inputs whose prompts are visible. A prompt can depend on the answer to another one.
 */
export function visibleInputs(method: ProviderAuthMethod, inputs: Inputs): Inputs {
  // A missing answer counts as "". For a "neq" condition on "own" without an answer, both sides of
  // the outer comparison are false, so the prompt is visible.
  const visible = (method.prompts ?? []).filter(
    ({ when }) => !when || ((inputs[when.key] ?? "") === when.value) === (when.op === "eq"),
  );
  // Starts from the given inputs, so an unanswered prompt adds nothing and an input that no prompt
  // names is dropped.
  return Object.fromEntries(
    Object.entries(inputs).filter(([name]) => visible.some(({ key }) => key === name)),
  );
}

function parsePrompt({
  type,
  key,
  message,
  placeholder,
  options,
  when,
}: Readonly<Record<string, unknown>>): Prompt[] {
  if (!isText(key) || !isText(message) || key === "" || message === "") return [];
  const common = { key, message, ...parseCondition(when) };
  if (type === "text") return [{ type, ...common, ...(isText(placeholder) && { placeholder }) }];
  if (type !== "select" || !Array.isArray(options)) return [];
  const choices = recordsOf(options).flatMap(({ label, value, hint }) =>
    isText(label) && isText(value) ? [{ label, value, ...(isText(hint) && { hint }) }] : [],
  );
  return [{ type, ...common, options: choices }];
}

/**
 * A damaged condition is ignored, which makes its prompt unconditional, while a damaged key or
 * message removes the whole prompt.
 */
function parseCondition(when: unknown): Pick<Prompt, "when"> {
  if (!isObjectRecord(when)) return {};
  const { key, op, value } = when;
  return isText(key) && (op === "eq" || op === "neq") && isText(value)
    ? { when: { key, op, value } }
    : {};
}

/**
 * Anything but an array counts as an empty list, such as the undefined entry of a provider that
 * OpenCode does not list.
 */
const recordsOf = (list: unknown) => (Array.isArray(list) ? list.filter(isObjectRecord) : []);
const isText = (value: unknown) => typeof value === "string";
