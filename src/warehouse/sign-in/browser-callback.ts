/**
 * Signs the user in through their browser: opens the sign-in page, and serves the loopback address
 * to which the browser is redirected at the end.
 */
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import { hasErrorCode } from "../../base/error-cause.ts";
import { oneAtATime } from "../../base/one-at-a-time.ts";
import {
  ExternalAuthBrowserSuppressedError,
  type OpenAuthBrowserRequest,
} from "../ipc-protocol.ts";
import { openExternalAuthBrowser } from "./browser-gate.ts";
import type { WarehouseProvider } from "./request-contexts.ts";

export interface BrowserSignIn<Token> {
  readonly port: number;
  readonly page: OpenAuthBrowserRequest;
  /** Logged when the browser is opened. */
  readonly openingLine: string;
  readonly readCallback: (request: CallbackRequest) => Callback;
  readonly exchange: (code: string) => Promise<Token>;
  /** What the browser shows if the code cannot be exchanged for a token. */
  readonly exchangeFailedText: string;
  /** Returns the error for a sign-in that takes too long. `limit` is a text such as "5 minutes". */
  readonly timeoutError: (limit: string) => Error;
}

export interface CallbackRequest {
  /** The path and query of the request. */
  readonly target: string;
  /** True if the browser shows our response as a page. False if it loads an image, for example. */
  readonly isPage: boolean;
}

export type Callback =
  | { readonly kind: "code"; readonly code: string }
  | { readonly kind: "refused"; readonly error: Error; readonly text: string }
  /** The request does not come from the sign-in service. The sign-in goes on. */
  | { readonly kind: "foreign"; readonly text: string }
  /** Browsers request other things too, such as an icon. The sign-in goes on. */
  | { readonly kind: "stray"; readonly body: string };

/** Time limit for the user to finish signing in. */
const TIME_LIMIT_MINUTES = 5;

/**
 * How soon the sign-in page may be opened again. The user may have closed it by mistake, but should
 * not get a new page with every click.
 */
const REOPEN_AFTER_MS = 20_000;

/** The queue of sign-ins for each port. */
const queues = new Map<number, Promise<void>>();
/** The sign-ins that wait for the user, each with a function that opens its page again. */
const waiting = new Map<OpenAuthBrowserRequest, () => void>();

/**
 * Opens the sign-in page, and returns the token. The first callback from the service ends the
 * sign-in, whether it brings a code or an error. Sign-ins that use the same port, such as those to
 * two Databricks workspaces, run one after the other.
 */
export function signInThroughBrowser<Token>(signIn: BrowserSignIn<Token>): Promise<Token> {
  return oneAtATime(queues, signIn.port, () => serveSignIn(signIn));
}

/** Opens a sign-in page again for a user who tries again, because they may have closed it. */
export function reopenSignInPage(provider: WarehouseProvider, host?: string): void {
  for (const [page, reopen] of waiting) {
    if (page.provider === provider && page.host === host) reopen();
  }
}

/**
 * Whether a callback comes from the sign-in service. Any web page can make the browser request this
 * address, for example as an image. Only the service knows the `state` of this sign-in. Its errors
 * may lack `state`, and then count only if the browser shows our response as a page.
 */
export function isFromService(query: URLSearchParams, ownState: string, isPage: boolean): boolean {
  const state = query.get("state");
  return state ? state === ownState : isPage && Boolean(query.get("error"));
}

async function serveSignIn<Token>(signIn: BrowserSignIn<Token>): Promise<Token> {
  const { promise: ended, resolve: end, reject: fail } = Promise.withResolvers<Token>();
  let first: Outcome<Token> | undefined;

  const server = createServer((request, response) => {
    const { "sec-fetch-dest": destination = "document" } = request.headers;
    const isPage = destination === "document";
    const callback = signIn.readCallback({ target: request.url ?? "/", isPage });
    if (callback.kind === "stray") {
      return void response.writeHead(404, { connection: "close" }).end(callback.body);
    }
    if (callback.kind === "foreign") return show(response, failurePage(callback.text));
    // The code can be exchanged only once. So if the user reloads the page, it shows the first
    // outcome.
    const outcome = (first ??= redeem(signIn, callback));
    Promise.all([once(response, "close"), outcome.page.then((page) => show(response, page))])
      .then(() => outcome.token)
      .then(end, fail);
  });
  const timer = setTimeout(
    () => fail(signIn.timeoutError(`${TIME_LIMIT_MINUTES} minutes`)),
    TIME_LIMIT_MINUTES * 60_000,
  );
  let openedAt = 0;
  const open = () => {
    if (Date.now() - openedAt < REOPEN_AFTER_MS) return;
    openedAt = Date.now();
    timer.refresh();
    console.info(signIn.openingLine);
    // Do not await this: the command that opens the browser can run for longer than the sign-in.
    openBrowser(signIn.page).catch(fail);
  };
  const explain = (error: Error) => {
    if (!hasErrorCode(error, "EADDRINUSE")) return fail(error);
    const reason = `The sign-in needs port ${signIn.port}, which another program on this computer is using. It may be a second Kelto that is waiting for a sign-in. Close that program or finish its sign-in, then try again.`;
    fail(new Error(reason, { cause: error }));
  };
  server.on("error", explain).listen(signIn.port, "127.0.0.1", () => {
    waiting.set(signIn.page, open);
    open();
  });
  try {
    return await ended;
  } finally {
    clearTimeout(timer);
    waiting.delete(signIn.page);
    server.close();
    // Close idle connections too. The browser would reuse one for the next sign-in's callback,
    // which would then reach this server.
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
  /** The page that the browser shows. Never rejects. */
  readonly page: Promise<string>;
}

function redeem<Token>(
  signIn: BrowserSignIn<Token>,
  callback: Extract<Callback, { kind: "code" | "refused" }>,
): Outcome<Token> {
  const [token, failureText] =
    callback.kind === "code"
      ? [signIn.exchange(callback.code), signIn.exchangeFailedText]
      : [Promise.reject(callback.error), callback.text];
  const page = token.then(
    () => pageWith("Authentication successful!", "You can close this tab and return to Kelto."),
    () => failurePage(failureText),
  );
  return { token, page };
}

function show(response: ServerResponse, page: string): void {
  response.writeHead(200, { "content-type": "text/html", connection: "close" }).end(page);
}

const failurePage = (text: string) => pageWith("Authentication failed", text);

/** Returns an HTML page. Both texts must be our own, because they are not escaped. */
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
