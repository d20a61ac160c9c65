/**
 * An environment variable that makes Node.js trust the certificates in the system's store. Many
 * companies decrypt all traffic in a proxy, and only this store contains the proxy's certificate.
 * Node.js reads the variable only when it starts; helper processes and agents inherit it. The
 * variable is not set on a Mac, where reading the store can delay the first request by many
 * seconds.
 */
export const SYSTEM_CERTIFICATES: Readonly<Record<string, string>> =
  process.platform === "linux" ? { NODE_USE_SYSTEM_CA: "1" } : {};
