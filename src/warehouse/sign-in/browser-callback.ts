/** A sign-in in the user's browser: opens its page, and serves the loopback address to which that leads back. */
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import {
  ExternalAuthBrowserSuppressedError,
  type OpenAuthBrowserRequest,
} from "../ipc-protocol.ts";
import { openExternalAuthBrowser } from "./browser-gate.ts";

export interface BrowserSignIn<Token> {
  readonly port: number;
  readonly page: OpenAuthBrowserRequest;
  /** Logged once the port is ours. */
  readonly openingLine: string;
  readonly readCallback: (target: string) => Callback;
  readonly exchange: (code: string) => Promise<Token>;
  /** What the person reads when the exchange fails. */
  readonly exchangeFailedText: string;
  readonly timeoutError: () => Error;
}

export type Callback =
  | { readonly kind: "code"; readonly code: string }
  | { readonly kind: "refused"; readonly error: Error; readonly text: string }
  /** Browsers ask for other things too, such as an icon. The sign-in goes on. */
  | { readonly kind: "stray"; readonly body: string };

const TIME_LIMIT_MS = 300_000;

/** The first callback ends it, whatever it says. */
export async function signInThroughBrowser<Token>(signIn: BrowserSignIn<Token>): Promise<Token> {
  const { promise: ended, resolve: end, reject: fail } = Promise.withResolvers<Token>();
  let first: Outcome<Token> | undefined;

  const server = createServer((request, response) => {
    const callback = signIn.readCallback(request.url ?? "/");
    if (callback.kind === "stray") {
      return void response.writeHead(404, { connection: "close" }).end(callback.body);
    }
    // A reload shows the same page: a code can be exchanged only once.
    const outcome = (first ??= redeem(signIn, callback));
    Promise.all([once(response, "close"), outcome.page.then((page) => show(response, page))])
      .then(() => outcome.token)
      .then(end, fail);
  });
  const timer = setTimeout(() => fail(signIn.timeoutError()), TIME_LIMIT_MS);
  server.on("error", fail).listen(signIn.port, "127.0.0.1", () => {
    console.info(signIn.openingLine);
    // Not awaited: the command that opens the browser can outlast the callback.
    openBrowser(signIn.page).catch(fail);
  });
  try {
    return await ended;
  } finally {
    clearTimeout(timer);
    server.close();
    // The browser keeps spare connections, and would send the next sign-in's callback to this server.
    server.closeAllConnections();
  }
}

async function openBrowser(page: OpenAuthBrowserRequest): Promise<void> {
  const { opened } = await openExternalAuthBrowser(page);
  if (!opened)
    throw new ExternalAuthBrowserSuppressedError({
      message: "External browser auth is suppressed.",
    });
}

interface Outcome<Token> {
  readonly token: Promise<Token>;
  /** Never fails. */
  readonly page: Promise<string>;
}

function redeem<Token>(
  signIn: BrowserSignIn<Token>,
  callback: Exclude<Callback, { kind: "stray" }>,
): Outcome<Token> {
  const [token, failureText] =
    callback.kind === "code"
      ? [signIn.exchange(callback.code), signIn.exchangeFailedText]
      : [Promise.reject(callback.error), callback.text];
  const page = token.then(
    () => pageWith("Authentication successful!", "You can close this tab and return to Kelto."),
    () => pageWith("Authentication failed", failureText),
  );
  return { token, page };
}

function show(response: ServerResponse, page: string): void {
  response.writeHead(200, { "content-type": "text/html", connection: "close" }).end(page);
}

/** Both texts are our own: nothing of the request is repeated. */
const pageWith = (heading: string, text: string) => `<!doctype html>
<html lang="en">
  <meta charset="utf-8" />
  <meta name="color-scheme" content="light dark" />
  <title>Kelto</title>
  <body style="font-family: system-ui, sans-serif; text-align: center; margin-top: 20vh">
    <h1>${heading}</h1>
    <p>${text}</p>
  </body>
</html>
`;
