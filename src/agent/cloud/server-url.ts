/**
 * Corrects the port of a local server URL. Only developers use one, and they reach the cloud
 * through their web server, whatever port the page sends.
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
