/**
 * The modules that run inside the Pi process. The build bundles each into a file named after its
 * key.
 */
export const PI_EXTENSION_ENTRIES = {
  piOwnTools: "src/agent/pi/tools/own-tools.ts",
  piToolGate: "src/agent/pi/guards/tool-gate.ts",
  piBashSandbox: "src/agent/pi/sandbox/bash-sandbox.ts",
  piInterruptedWork: "src/agent/pi/interrupted-work.ts",
  piAssumptionsTool: "src/agent/pi/tools/assumptions.ts",
  piTodosTool: "src/agent/pi/tools/todos.ts",
} as const;

export function piExtensionUrl(name: keyof typeof PI_EXTENSION_ENTRIES): URL {
  const runsFromSource = import.meta.url.endsWith(".ts");
  const path = runsFromSource ? `../../../${PI_EXTENSION_ENTRIES[name]}` : `${name}.js`;
  return new URL(path, import.meta.url);
}
