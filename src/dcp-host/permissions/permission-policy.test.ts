import { describe, expect, it } from "vitest";
import { LOOPBACK_NETWORK } from "../testing/test-plugins.ts";
import {
  evaluateEnvironmentPermission,
  evaluateFilesystemPermission,
  evaluateIpcPermission,
  evaluateNetworkPermission,
  evaluateSubprocessPermission,
} from "./permission-policy.ts";

const TIER = "local_user_trusted";
const secrets: string[] = [];

describe("the permission policy", () => {
  const noLocal = { blockLocalhost: true };
  const noPrivate = { blockPrivateIps: true };
  it.each([
    [{ level: "deny" }, "a.test", [], "Network access explicitly denied"],
    [noLocal, "localhost", [], "DNS resolution required before network access"],
    [noLocal, "a.LOCALHOST", ["8.8.8.8"], "Access to localhost is blocked"],
    [noLocal, "[::1]", [], "Access to localhost is blocked"],
    [noLocal, "a.test", ["::ffff:127.0.0.2"], "Access to localhost is blocked"],
    [noLocal, "0.0.0.0", [], "Access to localhost is blocked"],
    [noPrivate, "a.test", ["8.8.8.8", "10.1.2.3"], "Access to private IPs is blocked"],
    [noPrivate, "127.0.0.1", [], undefined],
    [{ allowHttps: false }, "a.test", [], "HTTPS access not allowed"],
    [{ allowedPorts: [444] }, "a.test", [], "Port 443 not in allowed list"],
    [{ allowedHosts: ["*.svc.test"] }, "a.svc.test", [], undefined],
    [{ allowedHosts: ["*.svc.test"] }, "svc.test", [], "Host svc.test not in allowed list"],
    // the text before and after a "*" must not overlap, and a "." is no pattern
    [{ allowedHosts: ["ab*ba", "a.a"] }, "aba", [], "Host aba not in allowed list"],
    [{ allowedHosts: ["a*b*c"] }, "acbc", [], undefined],
  ])(
    "checks the network rules %j for the host %s with the addresses %j: %s",
    (changes, host, addresses, reason) => {
      const network = { ...LOOPBACK_NETWORK, ...(changes as object) };
      const result = evaluateNetworkPermission(
        { network, secrets },
        TIER,
        host,
        "https:",
        undefined,
        addresses,
      );
      expect(result).toEqual({ allowed: reason === undefined, reason, requiresPrompt: false });
    },
  );

  it.each([
    ["/etc/hosts", "read", "linux", "Access to system paths is blocked"],
    // only what is inside /etc counts as a system path
    ["/etc", "read", "linux", undefined],
    ["/private/etc/hosts", "read", "darwin", "Access to system paths is blocked"],
    ["/private/etc/hosts", "read", "linux", undefined],
    ["/data/a", "write", "linux", "Write access not allowed"],
  ] as const)("checks the path %s for %s access on %s: %s", (path, operation, platform, reason) => {
    const filesystem = {
      level: "allow",
      allowedPaths: ["*"],
      allowRead: true,
      allowWrite: false,
      allowDelete: false,
      blockSystemPaths: true,
    } as const;
    expect(
      evaluateFilesystemPermission({ filesystem, secrets }, TIER, path, operation, platform).reason,
    ).toBe(reason);
  });

  const others = {
    environment: { level: "prompt", allowedVars: ["A*"], denyVars: ["AB"] },
    subprocess: { level: "allow", allowedCommands: ["ls*"], allowShell: false },
    secrets,
  } as const;
  it.each([
    [evaluateEnvironmentPermission, "AC", undefined, false],
    [evaluateEnvironmentPermission, "AB", "Environment variable AB is explicitly denied", false],
    [evaluateEnvironmentPermission, "B", "Environment variable B not in allowed list", true],
    [evaluateSubprocessPermission, "ls || rm", "Shell commands not allowed", false],
    [evaluateSubprocessPermission, "rm", "Command rm not in allowed list", false],
    [evaluateIpcPermission, "any", "No IPC permission declared in manifest", false],
  ])(
    "checks environment variables, commands and IPC, unless the plugin is first party (case %#)",
    (evaluate, value, reason, requiresPrompt) => {
      expect(evaluate(others, TIER, value)).toEqual({
        allowed: reason === undefined,
        reason,
        requiresPrompt,
      });
      expect(evaluate({ secrets }, "first_party", value).allowed).toBe(true);
    },
  );
});
