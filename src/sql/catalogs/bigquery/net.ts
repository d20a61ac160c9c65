/** The functions of Google BigQuery for URLs and IP addresses. */
import type { FunctionEntry } from "../format.ts";

/**
 * A constant list of editor help for the NET functions, one record for each function: its name,
 * signature, description, an example query and a snippet to insert. The NET. prefix belongs to the
 * name and is repeated in the signature, example and snippet, because the catalog test looks for
 * the full name in all three. In a snippet, $1 and $2 are the places where the user types the
 * arguments in turn, and $0, which must come last, is where the cursor ends.
 */
export const netFunctions: readonly FunctionEntry[] = [
  {
    name: "NET.HOST",
    signature: "NET.HOST(url STRING) -> STRING",
    description: "Returns the host name of a URL.",
    example: "SELECT NET.HOST('https://www.example.com/a'); -- www.example.com",
    snippet: "NET.HOST($1)$0",
  },
  {
    name: "NET.IP_FROM_STRING",
    signature: "NET.IP_FROM_STRING(address STRING) -> BYTES",
    description:
      "Converts an IPv4 or IPv6 address from text to bytes and fails when it is not valid.",
    example: "SELECT NET.IP_FROM_STRING('10.0.0.1')",
    snippet: "NET.IP_FROM_STRING($1)$0",
  },
  {
    name: "NET.IP_NET_MASK",
    signature: "NET.IP_NET_MASK(num_output_bytes INT64, prefix_length INT64) -> BYTES",
    description:
      "Returns a netmask of 4 or 16 bytes whose first bits, as many as the prefix length, are set.",
    example: "SELECT NET.IP_TO_STRING(NET.IP_NET_MASK(4, 24)); -- 255.255.255.0",
    snippet: "NET.IP_NET_MASK($1, $2)$0",
  },
  {
    name: "NET.IP_TO_STRING",
    signature: "NET.IP_TO_STRING(address BYTES) -> STRING",
    description: "Converts an IPv4 or IPv6 address from bytes to text.",
    example: "SELECT NET.IP_TO_STRING(NET.IP_FROM_STRING('10.0.0.1')); -- 10.0.0.1",
    snippet: "NET.IP_TO_STRING($1)$0",
  },
  {
    name: "NET.IP_TRUNC",
    signature: "NET.IP_TRUNC(address BYTES, prefix_length INT64) -> BYTES",
    description: "Returns the address of the subnet by clearing all bits behind the prefix.",
    example:
      "SELECT NET.IP_TO_STRING(NET.IP_TRUNC(NET.IP_FROM_STRING('10.1.2.3'), 16)); -- 10.1.0.0",
    snippet: "NET.IP_TRUNC($1, $2)$0",
  },
  {
    name: "NET.IPV4_FROM_INT64",
    signature: "NET.IPV4_FROM_INT64(value INT64) -> BYTES",
    description: "Converts an IPv4 address from its number to four bytes.",
    example: "SELECT NET.IP_TO_STRING(NET.IPV4_FROM_INT64(167772161)); -- 10.0.0.1",
    snippet: "NET.IPV4_FROM_INT64($1)$0",
  },
  {
    name: "NET.IPV4_TO_INT64",
    signature: "NET.IPV4_TO_INT64(address BYTES) -> INT64",
    description: "Converts an IPv4 address from four bytes to its number.",
    example: "SELECT NET.IPV4_TO_INT64(NET.IP_FROM_STRING('10.0.0.1')); -- 167772161",
    snippet: "NET.IPV4_TO_INT64($1)$0",
  },
  {
    name: "NET.PUBLIC_SUFFIX",
    signature: "NET.PUBLIC_SUFFIX(url STRING) -> STRING",
    description: "Returns the public suffix, such as com or co.uk, of a URL.",
    example: "SELECT NET.PUBLIC_SUFFIX('https://www.example.com/a'); -- com",
    snippet: "NET.PUBLIC_SUFFIX($1)$0",
  },
  {
    name: "NET.REG_DOMAIN",
    signature: "NET.REG_DOMAIN(url STRING) -> STRING",
    description:
      "Returns the registered domain, the public suffix with the label before it, of a URL.",
    example: "SELECT NET.REG_DOMAIN('https://www.example.com/a'); -- example.com",
    snippet: "NET.REG_DOMAIN($1)$0",
  },
  {
    name: "NET.SAFE_IP_FROM_STRING",
    signature: "NET.SAFE_IP_FROM_STRING(address STRING) -> BYTES",
    description:
      "Converts an IPv4 or IPv6 address from text to bytes or gives NULL when it is not valid.",
    example: "SELECT NET.SAFE_IP_FROM_STRING('10.0.0.1')",
    snippet: "NET.SAFE_IP_FROM_STRING($1)$0",
  },
];
