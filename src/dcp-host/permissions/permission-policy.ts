/**
 * Checks one access of a plugin against the permissions that it declares. The user's own decisions
 * are checked elsewhere: in the egress broker and in the sandbox's permission checker.
 */
import { BlockList, isIP } from "node:net";
import type {
  DcpPermissionCheckResult,
  DcpPermissionLevel,
  DcpPluginPermissions,
} from "../../dcp/contract/permissions.ts";
import type { DcpTrustTier } from "../../dcp/contract/vocabularies.ts";
import { checkEgressAddress, unmapIpv4MappedAddress } from "../../dcp/host-fetch/egress-address.ts";

export function evaluateNetworkPermission(
  { network }: DcpPluginPermissions,
  trustTier: DcpTrustTier,
  host: string,
  protocol: string | undefined,
  port?: number,
  resolvedAddresses: readonly string[] = [],
): DcpPermissionCheckResult {
  return evaluate("Network", network, trustTier, (rules) => {
    const bareHost = unmapIpv4MappedAddress(host);
    const targets = [bareHost, ...resolvedAddresses.map(unmapIpv4MappedAddress)];
    const isUnresolved = isIP(bareHost) === 0 && resolvedAddresses.length === 0;
    if ((rules.blockLocalhost || rules.blockPrivateIps) && isUnresolved) {
      return deny("DNS resolution required before network access");
    }
    if (rules.blockLocalhost && targets.some(isLocalhostTarget)) {
      return deny("Access to localhost is blocked");
    }
    if (rules.blockPrivateIps && targets.some(isPrivateTarget)) {
      return deny("Access to private IPs is blocked");
    }
    if (protocol === "https:" && !rules.allowHttps) return deny("HTTPS access not allowed");
    if (protocol === "http:" && !rules.allowHttp) return deny("HTTP access not allowed");
    const usedPort = port ?? DEFAULT_PORTS.get(protocol);
    if (usedPort !== undefined && rules.allowedPorts?.includes(usedPort) === false) {
      return deny(`Port ${usedPort} not in allowed list`);
    }
    return checkList("Host", host, rules.allowedHosts, rules.level);
  });
}

/** `path` must be a real path, without symlinks. */
export function evaluateFilesystemPermission(
  { filesystem }: DcpPluginPermissions,
  trustTier: DcpTrustTier,
  path: string,
  operation: "read" | "write" | "delete",
  platform: NodeJS.Platform = process.platform,
): DcpPermissionCheckResult {
  return evaluate("Filesystem", filesystem, trustTier, (rules) => {
    if (rules.blockSystemPaths && isSystemPath(path, platform)) {
      return deny("Access to system paths is blocked");
    }
    if (operation === "read" && !rules.allowRead) return deny("Read access not allowed");
    if (operation === "write" && !rules.allowWrite) return deny("Write access not allowed");
    if (operation === "delete" && !rules.allowDelete) return deny("Delete access not allowed");
    return checkList("Path", path, rules.allowedPaths, rules.level);
  });
}

export function evaluateEnvironmentPermission(
  { environment }: DcpPluginPermissions,
  trustTier: DcpTrustTier,
  name: string,
): DcpPermissionCheckResult {
  return evaluate("Environment", environment, trustTier, (rules) =>
    rules.denyVars.includes(name)
      ? deny(`Environment variable ${name} is explicitly denied`)
      : checkList("Environment variable", name, rules.allowedVars, rules.level),
  );
}

export function evaluateSubprocessPermission(
  { subprocess }: DcpPluginPermissions,
  trustTier: DcpTrustTier,
  command: string,
): DcpPermissionCheckResult {
  return evaluate("Subprocess", subprocess, trustTier, (rules) =>
    !rules.allowShell && /\||&&/.test(command)
      ? deny("Shell commands not allowed")
      : checkList("Command", command, rules.allowedCommands, rules.level),
  );
}

export function evaluateIpcPermission(
  { ipc }: DcpPluginPermissions,
  trustTier: DcpTrustTier,
  channel: string,
): DcpPermissionCheckResult {
  return evaluate("IPC", ipc, trustTier, (rules) =>
    checkList("IPC channel", channel, rules.allowedChannels, rules.level),
  );
}

const DEFAULT_PORTS: ReadonlyMap<string | undefined, number> = new Map([
  ["https:", 443],
  ["http:", 80],
]);

const allow = () => ({ allowed: true, requiresPrompt: false });
const deny = (reason: string, requiresPrompt = false) => ({
  allowed: false,
  reason,
  requiresPrompt,
});

function evaluate<Rules extends { readonly level: DcpPermissionLevel }>(
  kind: string,
  rules: Rules | undefined,
  trustTier: DcpTrustTier,
  apply: (rules: Rules) => DcpPermissionCheckResult,
): DcpPermissionCheckResult {
  if (trustTier === "first_party") return allow();
  if (rules === undefined) {
    return deny(`No ${kind === "IPC" ? kind : kind.toLowerCase()} permission declared in manifest`);
  }
  return rules.level === "deny" ? deny(`${kind} access explicitly denied`) : apply(rules);
}

function checkList(
  what: string,
  value: string,
  patterns: readonly string[],
  level: DcpPermissionLevel,
): DcpPermissionCheckResult {
  return patterns.some((pattern) => matchesPermissionPattern(value, pattern))
    ? allow()
    : deny(`${what} ${value} not in allowed list`, level === "prompt");
}

/** Uses no regular expression: plugins write the patterns, and could make matching take hours. */
function matchesPermissionPattern(value: string, pattern: string): boolean {
  const [first = "", ...middle] = pattern.split("*");
  const last = middle.pop();
  if (last === undefined) return value === pattern;
  if (!value.startsWith(first)) return false;
  let position = first.length;
  for (const piece of middle) {
    const found = value.indexOf(piece, position);
    if (found < 0) return false;
    position = found + piece.length;
  }
  return value.slice(position).endsWith(last);
}

const LOOPBACK = new BlockList();
LOOPBACK.addSubnet("127.0.0.0", 8, "ipv4");
LOOPBACK.addAddress("::1", "ipv6");

function isLoopback(target: string): boolean {
  const family = isIP(target);
  return family !== 0 && LOOPBACK.check(target, family === 4 ? "ipv4" : "ipv6");
}

function isLocalhostTarget(target: string): boolean {
  return (
    /(^|\.)localhost$/i.test(target) || ["0.0.0.0", "::"].includes(target) || isLoopback(target)
  );
}

function isPrivateTarget(target: string): boolean {
  const check = checkEgressAddress(target);
  return !check.allowed && check.reason === "PrivateAddressDenied" && !isLoopback(target);
}

function isSystemPath(path: string, platform: NodeJS.Platform): boolean {
  // On macOS /etc is a link to /private/etc.
  const usualPath = platform === "darwin" ? path.replace(/^\/private(?=\/)/, "") : path;
  return /^\/(etc|sys|proc)\/|C:\\(Windows|Program Files)/.test(usualPath);
}
