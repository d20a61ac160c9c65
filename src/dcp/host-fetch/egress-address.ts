/** Distinguishes public IP addresses from those of private or special networks. */
import { BlockList, isIPv4, isIPv6 } from "node:net";

export type EgressAddressCheck =
  | { readonly allowed: true; readonly normalizedAddress: string }
  | { readonly allowed: false; readonly reason: "PrivateAddressDenied" | "InvalidAddress" };

const PRIVATE_IPV4 = blockList("ipv4", [
  "0.0.0.0/8",
  "10.0.0.0/8",
  "100.64.0.0/10",
  "127.0.0.0/8",
  "169.254.0.0/16",
  "172.16.0.0/12",
  "192.0.0.0/24",
  "192.168.0.0/16",
  "198.18.0.0/15",
  "224.0.0.0/3",
]);

/** The first six ranges contain IPv4 addresses written as IPv6, which can be private addresses. */
const PRIVATE_IPV6 = blockList("ipv6", [
  "::/96",
  "::ffff:0:0/96",
  "64:ff9b::/96",
  "64:ff9b:1::/48",
  "2001::/32",
  "2002::/16",
  "fc00::/7",
  "fe80::/10",
  "ff00::/8",
]);

/** Accepts IP addresses, not host names. Denies all IPv4-mapped addresses, so unmap them first. */
export function checkEgressAddress(address: string): EgressAddressCheck {
  const normalizedAddress = withoutBracketsAndZone(address.toLowerCase());
  const isPrivate = isIPv4(normalizedAddress)
    ? PRIVATE_IPV4.check(normalizedAddress, "ipv4")
    : isIPv6(normalizedAddress)
      ? PRIVATE_IPV6.check(normalizedAddress, "ipv6")
      : undefined;
  if (isPrivate === undefined) return { allowed: false, reason: "InvalidAddress" };
  return isPrivate
    ? { allowed: false, reason: "PrivateAddressDenied" }
    : { allowed: true, normalizedAddress };
}

/** Returns `192.168.1.1` for `::ffff:c0a8:101`. Other addresses only lose brackets and zone. */
export function unmapIpv4MappedAddress(address: string): string {
  const bare = withoutBracketsAndZone(address);
  // `URL` converts every form of an IPv6 address to the same canonical form.
  const canonical = isIPv6(bare) ? new URL(`http://[${bare}]`).hostname : "";
  const groups = /^\[::ffff:([0-9a-f]+):([0-9a-f]+)\]$/.exec(canonical)?.slice(1);
  if (!groups) return bare;
  return groups
    .map((group) => Number.parseInt(group, 16))
    .flatMap((group) => [group >> 8, group & 0xff])
    .join(".");
}

function withoutBracketsAndZone(address: string): string {
  return address.replace(/^\[|\]$/g, "").split("%", 1)[0]!;
}

function blockList(family: "ipv4" | "ipv6", subnets: readonly string[]): BlockList {
  const list = new BlockList();
  for (const subnet of subnets) {
    const [network, prefix] = subnet.split("/") as [string, string];
    list.addSubnet(network, Number(prefix), family);
  }
  return list;
}
