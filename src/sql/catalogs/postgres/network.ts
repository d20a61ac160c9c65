/** The network functions of PostgreSQL. */
import type { FunctionEntry } from "../format.ts";

/**
 * Lists PostgreSQL functions that take one part out of an IP address. The examples use the same
 * address with a prefix length of 24, so their results can be compared: NETWORK clears the last 8
 * bits, turning the final 5 into 0, BROADCAST sets them, turning it into 255, MASKLEN gives 24 and
 * FAMILY gives 4. The INET keyword in the examples types the literal, while the snippets leave $1
 * bare so that a column or a typed literal fits.
 */
export const networkFunctions: readonly FunctionEntry[] = [
  {
    name: "HOST",
    signature: "HOST(address) -> text",
    description: "Returns an IP address as text, without its netmask.",
    example: "SELECT HOST(INET '192.168.1.5/24')",
    snippet: "HOST($1)$0",
  },
  {
    name: "NETWORK",
    signature: "NETWORK(address) -> cidr",
    description: "Returns the network part of an IP address with a prefix length.",
    example: "SELECT NETWORK(INET '192.168.1.5/24')",
    snippet: "NETWORK($1)$0",
  },
  {
    name: "NETMASK",
    signature: "NETMASK(address) -> inet",
    description: "Returns the netmask of an IP address with a prefix length.",
    example: "SELECT NETMASK(INET '192.168.1.5/24')",
    snippet: "NETMASK($1)$0",
  },
  {
    name: "BROADCAST",
    signature: "BROADCAST(address) -> inet",
    description: "Returns the broadcast address of an IP address with a prefix length.",
    example: "SELECT BROADCAST(INET '192.168.1.5/24')",
    snippet: "BROADCAST($1)$0",
  },
  {
    name: "MASKLEN",
    signature: "MASKLEN(address) -> integer",
    description: "Returns the length of the netmask in bits of an address.",
    example: "SELECT MASKLEN(INET '192.168.1.5/24')",
    snippet: "MASKLEN($1)$0",
  },
  {
    name: "FAMILY",
    signature: "FAMILY(address) -> integer",
    description: "Returns the IP version, 4 or 6, of an address.",
    example: "SELECT FAMILY(INET '192.168.1.5/24')",
    snippet: "FAMILY($1)$0",
  },
];
