/**
 * The page that the window shows while the network answers in the product's place, as a hotel's
 * Wi-Fi does until its guests have signed in. It is a `data:` address, so it has no page API.
 */
import { WINDOW_BACKGROUND } from "../shell-settings.ts";

export function buildInterceptedPage(entryUrl: string): string {
  const html = `<!doctype html><html lang="en"><meta charset="utf-8"><title>Kelto</title><style>
body { margin: 0; min-height: 100vh; display: grid; place-content: center; background: ${WINDOW_BACKGROUND}; color: #ddd; font: 15px/1.6 system-ui, sans-serif; }
main { max-width: 32rem; padding: 2rem; } h1 { font-size: 1.3rem; } a { color: #9cbcff; }
</style><main><h1>This network intercepts the connection to Kelto</h1>
<p>Another server answered in place of Kelto’s, so Kelto sent it no data. Public Wi-Fi does this until you have signed in to it: open its sign-in page in your ordinary browser.</p>
<p>If this network needs no sign-in, check the date and time of this computer, or ask your network administrator.</p>
<p>Kelto keeps trying to reconnect. <a href="${entryUrl}">Try now</a></p></main></html>`;
  return `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
}
