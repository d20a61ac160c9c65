/** A sign-in in the user's browser: opens its page, and serves the loopback address to which that leads back. */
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
  /** Logged once the port is ours. */
  readonly openingLine: string;
  readonly readCallback: (request: CallbackRequest) => Callback;
  readonly exchange: (code: string) => Promise<Token>;
  /** What the person reads when the exchange fails. */
  readonly exchangeFailedText: string;
  /** `limit` reads like "5 minutes". */
  readonly timeoutError: (limit: string) => Error;
}

export interface CallbackRequest {
  /** Path and query. */
  readonly target: string;
  /** The browser shows the answer to the person, in a tab of its own. */
  readonly isPage: boolean;
}

export type Callback =
  | { readonly kind: "code"; readonly code: string }
  | { readonly kind: "refused"; readonly error: Error; readonly text: string }
  /** It does not come from the service that was asked. The sign-in goes on. */
  | { readonly kind: "foreign"; readonly text: string }
  /** Browsers ask for other things too, such as an icon. The sign-in goes on. */
  | { readonly kind: "stray"; readonly body: string };

/** How long a person may take to finish signing in. */
const TIME_LIMIT_MINUTES = 5;

/** A page that is closed by mistake can be had again, but not by every click of an impatient person. */
const REOPEN_AFTER_MS = 20_000;

/** By port. */
const turns = new Map<number, Promise<void>>();
/** The sign-ins that wait for a person, each with what opens its page again. */
const waiting = new Map<OpenAuthBrowserRequest, () => void>();

/**
 * The first callback from the service ends it, whatever it says. Two workspaces lead back to the same
 * address, so a sign-in waits until the one before has ended.
 */
export function signInThroughBrowser<Token>(signIn: BrowserSignIn<Token>): Promise<Token> {
  return oneAtATime(turns, signIn.port, () => serveSignIn(signIn));
}

/** For somebody who tries again: the page may have been closed. */
export function reopenSignInPage(provider: WarehouseProvider, host?: string): void {
  for (const [page, reopen] of waiting) {
    if (page.provider === provider && page.host === host) reopen();
  }
}

/**
 * Any web page can have the browser ask for a callback's address, as that of an image. What has this sign-in's
 * own state comes from the service. A refusal may lack it, and then counts only when the person sees it.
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
    // A reload shows the same page: a code can be exchanged only once.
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
    // Not awaited: the command that opens the browser can outlast the callback.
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
