/** A cloud on this machine is the developers' web server, whatever port the page believes it has. */
export function normalizeServerUrl(serverUrl: string): string {
  const url = URL.parse(serverUrl);
  const webPort = process.env["VITE_PORT"] || "5173";
  const isLocal = url?.hostname === "localhost" || url?.hostname === "127.0.0.1";
  if (!isLocal || url.port === webPort) return serverUrl;
  const rewritten = `http://localhost:${webPort}`;
  console.log(`[LocalAgentServer] Rewrote serverUrl ${serverUrl} → ${rewritten}`);
  return rewritten;
}
