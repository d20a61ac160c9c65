/**
 * Finds the environment variables that sandboxed commands must not get. Pi inherits the variables
 * of the application and of the user. Commands can reach every host, so a prompt injection could
 * make the agent send secrets away.
 */

const SECRET_NAME = /TOKEN|SECRET|PASSWORD|CREDENTIAL|(API|ACCESS|PRIVATE)_?KEY/i;
const ADDRESS_WITH_PASSWORD = /:\/\/[^\s/?#]*:[^\s/?#]+@/;

/** `ofAgent` names the variables that the agent's own tool needs. They are never withheld. */
export function secretVariables(env: NodeJS.ProcessEnv, ofAgent: readonly string[]): string[] {
  return Object.entries(env)
    .filter(([name, value]) => SECRET_NAME.test(name) || ADDRESS_WITH_PASSWORD.test(value ?? ""))
    .map(([name]) => name)
    .filter((name) => !ofAgent.includes(name));
}
