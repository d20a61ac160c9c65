/*
 * Checks how literal IP addresses are sorted into denied, allowed and invalid ones, and how
 * IPv4-mapped IPv6 addresses are reduced to plain IPv4. Tables of addresses, many at the edges of
 * the blocked ranges, drive both functions without any network access.
 */
import { describe, expect, it } from "vitest";
import { checkEgressAddress, unmapIpv4MappedAddress } from "./egress-address.ts";

describe("checkEgressAddress", () => {
  it.each([
    "0.0.0.0",
    "10.1.2.3",
    "100.64.0.1",
    "100.127.255.255",
    "127.0.0.1",
    "169.254.169.254",
    "172.31.255.255",
    "192.0.0.255",
    "192.168.0.1",
    "198.19.255.255",
    "224.0.0.1",
    "255.255.255.255",
    "::",
    "::1",
    "::8.8.8.8",
    "[::ffff:8.8.8.8]",
    "0:0:0:0:0:FFFF:808:808",
    "64:ff9b::808:808",
    "64:ff9b:1:ffff::1",
    "2001::1",
    "2002:808:808::1",
    "fd00::1",
    "fe80::1%en0",
    "febf::1",
    "ff02::1",
  ])("denies the address %s", (address) => {
    expect(checkEgressAddress(address)).toEqual({ allowed: false, reason: "PrivateAddressDenied" });
  });

  // most of these are next to a range that is denied
  it.each([
    "8.8.8.8",
    "100.128.0.0",
    "172.32.0.0",
    "192.0.1.0",
    "198.20.0.0",
    "223.255.255.255",
    "2606:4700::1",
    "64:ff9b:2::1",
    "64:ff9b:0:1::1",
    "2001:1::1",
    "fec0::1",
    "::1:0:0",
  ])("allows the address %s", (address) => {
    // Holds only for addresses in lower case without brackets or zone, because normalizing changes
    // others.
    expect(checkEgressAddress(address)).toEqual({ allowed: true, normalizedAddress: address });
  });

  it.each([
    "",
    "1.2.3",
    "01.2.3.4",
    "1.2.3.256",
    "1:2:3:4:5:6:7:8:9",
    "1::2::3",
    "1:2:3:4:5:6:7",
    "1:2:3:4::5:6:7:8",
    "::12345",
    "::1.2.3",
    "example.com",
  ])("rejects %j as an invalid address", (address) => {
    expect(checkEgressAddress(address)).toEqual({ allowed: false, reason: "InvalidAddress" });
  });
});

// Each group gives two bytes: `c0a8` is 192 and 168, `101` is 1 and 1. Unmapped addresses keep
// their capitals.
it.each([
  ["[::ffff:c0a8:101]", "192.168.1.1"],
  ["::FFFF:10.0.0.1", "10.0.0.1"],
  ["0:0:0:0:0:ffff:0:1", "0.0.0.1"],
  ["[2001:DB8::1%eth0]", "2001:DB8::1"],
  ["shop.test", "shop.test"],
])("reduces the address %s to %s", (address, unmapped) => {
  expect(unmapIpv4MappedAddress(address)).toBe(unmapped);
});
