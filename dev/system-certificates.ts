/**
 * Large companies open all encrypted connections and sign them anew. Their authority lies in the system's
 * store, where Node.js looks only when told so before it starts. Helpers and agents inherit it.
 * Not on a Mac, where reading the store can hold up the first request for many seconds.
 */
export const SYSTEM_CERTIFICATES: Readonly<Record<string, string>> =
  process.platform === "linux" ? { NODE_USE_SYSTEM_CA: "1" } : {};
