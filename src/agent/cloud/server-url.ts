/**
 * Corrects the port of a server URL that points to this computer. Only developers have such URLs.
 * They reach the cloud only through their web server's port, but the page can send another one.
 */
export function normalizeServerUrl(serverUrl: string): string {
  const url = URL.parse(serverUrl);
  const webPort = process.env["VITE_PORT"] || "5173";
  const isLocal = url?.hostname === "localhost" || url?.hostname === "127.0.0.1";
  if (!isLocal || url.port === webPort) return serverUrl;
  const rewritten = `http://localhost:${webPort}`;
  console.log(`[LocalAgentServer] Rewrote serverUrl ${serverUrl} → ${rewritten}`);
  return rewritten;
}
