/**
 * Returns whether an address matches a pattern of the form `scheme://host/*`. A host that begins
 * with `*.` includes its subdomains. A host that ends with `:*` allows every port, otherwise only
 * the default port matches.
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
