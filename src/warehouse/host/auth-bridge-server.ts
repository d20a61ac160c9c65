/** The main process's end of the auth bridge, which stores tokens and opens the browser. */
import { Context, Data, Effect, Layer, Schema } from "effect";
import { errorMessageWithCause } from "../../base/error-cause.ts";
import type { Desktop, Port, Stop } from "../../platform/desktop.ts";
import {
  AuthBridgeArguments,
  type AuthBridgeOp,
  type AuthBridgePolicyUpdate,
  AuthBridgeRequest,
  type AuthBridgeResponse,
  type AuthBridgeResults,
  type DatabricksAccessToken,
  type DatabricksStoredToken,
  type DatabricksTokenRequest,
  type DatabricksTokenView,
  type GoogleTokenRequest,
  type OpenAuthBrowserAnswer,
  type OpenAuthBrowserRequest,
} from "../ipc-protocol.ts";
import { openSnowflakeCredentials } from "./snowflake-credentials.ts";

/** The sign-ins that run in the main process. Each rejects with its own error record. */
export interface WarehouseSignIns {
  readonly ensureBigQueryAccessToken: (request: GoogleTokenRequest) => Promise<string>;
  readonly ensureDatabricksAccessToken: (
    request: DatabricksTokenRequest,
  ) => Promise<DatabricksAccessToken>;
  readonly DatabricksTokenStore: {
    read(host: string): Promise<DatabricksTokenView | null>;
    persist(host: string, token: DatabricksStoredToken): Promise<void>;
    clear(host: string, isRenewable?: boolean): Promise<void>;
  };
  readonly openExternalAuthBrowser: (
    request: OpenAuthBrowserRequest,
  ) => Promise<OpenAuthBrowserAnswer>;
  readonly isExternalAuthBrowserSuppressed: () => boolean;
  readonly onExternalAuthBrowserSuppressedChange: (listener: () => void) => Stop;
}

export class UnknownAuthBridgeOpError extends Data.TaggedError("UnknownAuthBridgeOpError")<{
  readonly message: string;
}> {}

export class AuthBridgeOperations extends Context.Tag("kelto/AuthBridgeOperations")<
  AuthBridgeOperations,
  {
    readonly dispatch: (request: AuthBridgeRequest) => Promise<unknown>;
    readonly getExternalAuthBrowserSuppressed: () => boolean;
    readonly onExternalAuthBrowserSuppressedChange: (listener: () => void) => Stop;
  }
>() {}

export class AuthBridgeServer extends Context.Tag("kelto/AuthBridgeServer")<
  AuthBridgeServer,
  { readonly open: (port: Port) => Stop }
>() {}

type Answers = {
  readonly [Op in AuthBridgeOp]: (
    args: AuthBridgeArguments<Op>,
  ) => AuthBridgeResults[Op] | Promise<AuthBridgeResults[Op]>;
};

export function layerAuthBridgeOperations(
  { app, secretStorage }: Pick<Desktop, "app" | "secretStorage">,
  signIns: WarehouseSignIns,
): Layer.Layer<AuthBridgeOperations> {
  const snowflake = openSnowflakeCredentials(app.folders.userData, secretStorage);
  const answers: Answers = {
    readToken: ({ host }) => signIns.DatabricksTokenStore.read(host),
    persistToken: ({ host, token }) => signIns.DatabricksTokenStore.persist(host, token),
    clearToken: ({ host, isRenewable }) => signIns.DatabricksTokenStore.clear(host, isRenewable),
    ensureAccessToken: signIns.ensureDatabricksAccessToken,
    ensureBigQueryAccessToken: async (request) => ({
      accessToken: await signIns.ensureBigQueryAccessToken(request),
    }),
    openAuthBrowser: ({ request }) => signIns.openExternalAuthBrowser(request),
    snowflakeCredRead: ({ key }) => snowflake.read(key),
    snowflakeCredWrite: ({ key, value }) => snowflake.write(key, value),
    snowflakeCredRemove: ({ key }) => snowflake.remove(key),
    snowflakeCredClear: snowflake.clear,
  };
  return Layer.succeed(AuthBridgeOperations, {
    dispatch: async ({ op, args }) => {
      if (!Object.hasOwn(answers, op)) {
        throw new UnknownAuthBridgeOpError({ message: `Unknown auth-bridge op: ${op}` });
      }
      const known = op as AuthBridgeOp;
      // Check the arguments without decoding them. A decoder's error message would quote the value,
      // which can be a token.
      if (
        !Schema.is<unknown, unknown, never>(AuthBridgeArguments[known] as Schema.Schema<unknown>)(
          args,
        )
      ) {
        throw new TypeError(`Malformed arguments for auth-bridge op: ${op}`);
      }
      return await answers[known](args as never);
    },
    getExternalAuthBrowserSuppressed: signIns.isExternalAuthBrowserSuppressed,
    onExternalAuthBrowserSuppressedChange: signIns.onExternalAuthBrowserSuppressedChange,
  });
}

export const layerAuthBridgeServer = Layer.scoped(
  AuthBridgeServer,
  Effect.gen(function* () {
    const operations = yield* AuthBridgeOperations;
    const bridges = new Set<Stop>();
    yield* Effect.addFinalizer(() => Effect.sync(() => bridges.forEach((close) => close())));
    return { open: (port) => openBridge(port, operations, bridges) };
  }),
);

function openBridge(port: Port, operations: AuthBridgeOperations["Type"], open: Set<Stop>): Stop {
  const post = (message: AuthBridgeResponse | AuthBridgePolicyUpdate) => {
    if (open.has(close)) port.postMessage(message);
  };
  const postPolicy = () => {
    const externalAuthBrowserSuppressed = operations.getExternalAuthBrowserSuppressed();
    post({ kind: "auth-bridge-policy-update", policy: { externalAuthBrowserSuppressed } });
  };
  const answer = (request: unknown) => {
    if (!isRequest(request)) {
      return console.warn("[auth-bridge-main] Ignoring malformed bridge request");
    }
    const { id } = request;
    operations
      .dispatch(request)
      .then((result) => post({ id, ok: true, ...(result !== undefined && { result }) }))
      .catch((error: unknown) => post({ id, ok: false, error: describe(error) }));
  };
  const stops = [
    port.on("message", answer),
    operations.onExternalAuthBrowserSuppressedChange(postPolicy),
  ];
  const close = () => {
    if (!open.delete(close)) return;
    for (const stop of stops) stop();
    port.close();
  };
  open.add(close);
  port.start();
  postPolicy();
  return close;
}

const isRequest = Schema.is(AuthBridgeRequest);

/** Adds the error's cause, because the message of a broken connection is only "fetch failed". */
const describe = (error: unknown) => ({
  message: errorMessageWithCause(error),
  ...(error instanceof Error && { name: error.name }),
});
