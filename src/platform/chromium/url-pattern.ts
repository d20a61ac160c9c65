/**
 * Address patterns of the form `scheme://host/*`. The host may begin with `*.`, which means it with
 * all its sub-domains, and end with `:*`, which means any port instead of the usual one.
 */
export function matchesPattern(address: string, patterns: readonly string[]): boolean {
  const { protocol, hostname, port } = new URL(address);
  return patterns.some((pattern) => {
    const parts = /^(\w+:)\/\/(\*\.)?([^/:*]+)(:\*)?\/\*$/.exec(pattern);
    if (!parts) throw new Error(`Not an address pattern: ${pattern}`);
    const [, scheme, withSubdomains, host, anyPort] = parts;
    const isHost = hostname === host || (!!withSubdomains && hostname.endsWith(`.${host}`));
    return protocol === scheme && isHost && (port === "" || !!anyPort);
  });
}
