/**
 * The variables that a sandboxed command does not get. Pi inherits those of the application and of the
 * user, and as a command may reach every host, a text that the agent reads could send them away.
 */

const SECRET_NAME = /TOKEN|SECRET|PASSWORD|CREDENTIAL|(API|ACCESS|PRIVATE)_?KEY/i;
const ADDRESS_WITH_PASSWORD = /:\/\/[^\s/?#]*:[^\s/?#]+@/;

/** `ofAgent` are names that the agent's own tool needs. All others stay, since builds rely on them. */
export function secretVariables(env: NodeJS.ProcessEnv, ofAgent: readonly string[]): string[] {
  return Object.entries(env)
    .filter(([name, value]) => SECRET_NAME.test(name) || ADDRESS_WITH_PASSWORD.test(value ?? ""))
    .map(([name]) => name)
    .filter((name) => !ofAgent.includes(name));
}
