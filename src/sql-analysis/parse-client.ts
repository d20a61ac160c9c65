/**
 * Gets the syntax trees of a SQL text from the cloud's parse service. Replies are cached, and
 * concurrent callers share one request.
 */
import { Context, Data, Effect, Either, Layer } from "effect";
import { LRUCache } from "lru-cache";
import { errorMessageWithCause } from "../base/error-cause.ts";
import { decodeParseReply, type SqlParseReply } from "./parse-reply.ts";

const REQUEST_TIME_LIMIT_MS = 30_000;
const MAX_CACHED_REPLIES = 10_000;
const REPLY_LIFETIME_MS = 3_600_000;
/** Limits the cache to about 200 MB: a tree takes about 20 bytes for each character of its SQL. */
const MAX_CACHED_SQL_LENGTH = 10_000_000;

export class SqlParser extends Context.Tag("sql-language-server/SqlParser")<
  SqlParser,
  {
    /** Undefined if the request failed. The reason is logged, and the next call tries again. */
    readonly parseSql: (sql: string, dialect?: string) => Effect.Effect<SqlParseReply>;
    readonly clearCache: () => Effect.Effect<void>;
  }
>() {}

export class SqlParserConfig extends Context.Tag("sql-language-server/SqlParserConfig")<
  SqlParserConfig,
  { readonly parseSqlUrl: string }
>() {}

export class SqlParserTransport extends Context.Tag("sql-language-server/SqlParserTransport")<
  SqlParserTransport,
  {
    readonly parseSql: (
      url: string,
      sql: string,
      dialect?: string,
    ) => Effect.Effect<SqlParseReply, ApiCallError | JsonParseError>;
  }
>() {}

export class ApiCallError extends Data.TaggedError("ApiCallError")<{ readonly message: string }> {}

export class JsonParseError extends Data.TaggedError("JsonParseError")<{
  readonly message: string;
}> {}

export const layerParserConfig = Layer.sync(SqlParserConfig, () => ({
  parseSqlUrl: process.env.SQL_PARSER_URL || "/api/parse-sql",
}));

export const layerParserTransport = Layer.succeed(SqlParserTransport, { parseSql: postSql });

export const layerParser = Layer.effect(
  SqlParser,
  Effect.gen(function* () {
    const { parseSqlUrl } = yield* SqlParserConfig;
    const transport = yield* SqlParserTransport;
    // Effect's own cache would also keep failures, and would interrupt all waiting callers together
    // with the first one.
    const replies = new LRUCache<
      string,
      { readonly reply: SqlParseReply },
      ReturnType<typeof transport.parseSql>
    >({
      max: MAX_CACHED_REPLIES,
      ttl: REPLY_LIFETIME_MS,
      maxSize: MAX_CACHED_SQL_LENGTH,
      sizeCalculation: (_reply, key) => key.length,
      // Callers who are waiting when the cache is cleared still get their reply.
      ignoreFetchAbort: true,
      fetchMethod: (_key, _old, { context: request }) => runDetached(request),
    });

    const logFailure = (error: Error, dialect: string | undefined) =>
      Effect.all([
        Effect.logDebug(
          `Failed to fetch parse-sql endpoint (${parseSqlUrl}); skipping SQL diagnostics.`,
        ),
        Effect.logDebug(error),
        Effect.logWarning(
          JSON.stringify({ event: "sqlglot_parse_failure", error: error.message, dialect }),
        ),
      ]);

    return {
      parseSql: (sql, dialect) =>
        Effect.tryPromise({
          try: () =>
            replies.fetch(`${dialect ?? ""}\0${sql}`, {
              context: transport.parseSql(parseSqlUrl, sql, dialect),
            }),
          catch: (error) => error as ApiCallError | JsonParseError,
        }).pipe(
          Effect.tapError((error) => logFailure(error, dialect)),
          Effect.match({ onFailure: () => undefined, onSuccess: (found) => found?.reply }),
        ),
      clearCache: () => Effect.sync(() => replies.clear()),
    };
  }),
);

/** Runs the request independently of its callers: it goes on when one of them is interrupted. */
async function runDetached<Failure>(request: Effect.Effect<SqlParseReply, Failure>) {
  const answer = await Effect.runPromise(Effect.either(request));
  return { reply: Either.getOrThrowWith(answer, (error) => error) };
}

function postSql(url: string, sql: string, dialect?: string) {
  return Effect.gen(function* () {
    const bypass = process.env.SERVER_URL_PROTECTION_BYPASS?.trim();
    // Removes the secret from error messages: `fetch` quotes a header that it rejects, and an error
    // page may quote the request.
    const reason = (error: unknown) => {
      const text = errorMessageWithCause(error);
      return bypass ? text.replaceAll(bypass, "[redacted]") : text;
    };
    const callError = (what: string) => (error: unknown) =>
      new ApiCallError({ message: `${what}: ${reason(error)}` });

    const response = yield* Effect.tryPromise({
      try: () =>
        fetch(url, {
          method: "POST",
          headers: {
            "Content-Type": "application/json",
            ...(bypass && { "x-vercel-protection-bypass": bypass }),
          },
          body: JSON.stringify({ sql, dialect }),
          // A redirect would send the secret header to another address.
          redirect: "error",
          signal: AbortSignal.timeout(REQUEST_TIME_LIMIT_MS),
        }),
      catch: callError("Error making API call"),
    });
    if (!response.ok) {
      const body = yield* Effect.tryPromise({
        try: () => response.text(),
        catch: callError("Error reading error response"),
      });
      return yield* callError("API error")(body);
    }
    const reply = yield* Effect.tryPromise({
      try: (): Promise<unknown> => response.json(),
      catch: (error) => new JsonParseError({ message: `Failed to parse JSON: ${reason(error)}` }),
    });
    return decodeParseReply(reply);
  });
}
