/**
 * Removes private content from log lines, crash reports and traces. Prompts, SQL and paths of the
 * user's files become short tags with a hash, so that two lines about the same thing can still be
 * matched. These functions never throw, because callers use them while they handle an error.
 */
import { plainText } from "./error-cause.ts";
import { sha256Hex } from "./hashing.ts";
import { isObjectRecord } from "./untyped-values.ts";

/**
 * Fields with texts of people and models, or with the output of a command. Case does not matter.
 */
const CONTENT_LOG_KEYS = lowerCaseSet(
  ["prompt", "messages", "messageText", "content", "sql", "query", "command", "args", "arguments"],
  ["input", "output", "result", "stdout", "stderr", "toolOutput", "modelOutput", "reasoning"],
);

/** Fields that are never redacted, even if they are added to the list above. */
const SAFE_LOG_KEYS = lowerCaseSet(
  ["agentId", "orgId", "organizationId", "turnId", "flowId", "streamId", "sessionId", "toolName"],
  ["eventType", "status", "errorCode", "retryability", "durationMs", "elapsedMs", "finishReason"],
  ["inputTokens", "cachedInputTokens", "outputTokens", "reasoningTokens", "totalTokens"],
  ["count", "counts", "mode", "source", "kind"],
);

/**
 * Paths can contain spaces, so each match ends only at a quote, a comma, a closing bracket or the
 * end.
 */
const LOCAL_PATH_PATTERNS = [
  /\/(?:Users|home)\/[^'",})\]]+/g,
  // Other disks and network drives. After a letter or a digit, it is part of a web address.
  /(?<![\w.-])\/(?:Volumes|media|mnt|run\/media|srv)\/[^'",})\]]+/g,
  // Network drives that GNOME or KDE has opened, and files that another program may use (`doc`). In
  // GNOME, a drive is called "smb-share:server=nas,share=clinic", with a comma.
  /\/run\/user\/\d+\/(?:gvfs|kio-fuse-\w+|doc)\/[^/'"\s]*[^'",})\]]*/g,
  /\/private\/var\/folders\/[^'",})\]]+/g,
  /\/var\/folders\/[^'",})\]]+/g,
  /Application Support\/Kelto(?: Dev)?[^'",})\]]*/g,
  /\/tmp\/(?:kelto-\w+\/)?kelto-local-agent-[^'",})\]]+/g,
];

/**
 * A text counts as SQL if a word that opens a statement is soon followed by a word from inside a
 * statement, such as "from".
 */
const SQL_OPENING_WORD = /\b(?:select|insert|update|delete|with|alter|create|drop)\b/gi;
const SQL_INNER_WORD = /\b(?:from|into|table|where|join|values)\b/gi;
const MAX_SQL_GAP = 400;
const MAX_SQL_TAIL = 400;

const DENIED_IMPORT = "DCP sandbox denied import";
const DENIED_DYNAMIC_IMPORT = "DCP sandbox denied dynamic import";

const AGENT_RUNTIME_PREFIX = "[LocalAgentServer/opencode]";
const AGENT_RUNTIME_CONTENT = /\b(?:command|stdout|stderr|tool|bash|returned|output|input)\b/i;

/**
 * Returns a copy of the value in which tags replace private content, local paths and SQL. `prepare`
 * is applied to each text first.
 */
export function sanitizeLogValue(value: unknown, prepare = (text: string) => text): unknown {
  try {
    return sanitize(value, prepare, new Map());
  } catch {
    return "[unreadable]"; // a getter has thrown, or the value is nested too deeply
  }
}

/**
 * Removes the parameters of all addresses in a text, for example in an error message from a
 * library.
 */
export function cutUrlParameters(text: string): string {
  return text
    .replaceAll(/:\/\/([^\s"'<>?#]*)(?:[?#][^\s"'<>]*)?/g, "://$1")
    .replaceAll(/(ticket|token)=[^\s"'<>&]+/gi, "$1=");
}

/**
 * Returns a hash of 16 hexadecimal digits. Fields of nested objects are included only if the value
 * itself has a field with the same name.
 */
export function redactionHash(value: unknown): string {
  return sha256Hex(hashedText(value)).slice(0, 16);
}

export interface ErrorSummary {
  readonly errorClass: string;
  readonly errorHash: string;
  readonly errorTag?: string;
  readonly safeMessage?: string;
}

/**
 * Describes an error without its message, which could contain private content. Only messages that
 * are fixed texts are included.
 */
export function summarizeErrorForLog(error: unknown): ErrorSummary {
  const isError = error instanceof Error;
  const tag =
    isObjectRecord(error) && typeof error["_tag"] === "string" ? error["_tag"] : undefined;
  const safeMessage = isError ? knownMessage(tag, error.message) : undefined;
  return {
    errorClass: isError ? error.name : typeof error,
    errorHash: redactionHash(isError ? error.message : error),
    ...(tag === undefined ? {} : { errorTag: tag }),
    ...(safeMessage === undefined ? {} : { safeMessage }),
  };
}

/**
 * `copies` maps each object to its copy, so that an object that occurs many times is copied once,
 * and circular values end.
 */
function sanitize(
  value: unknown,
  prepare: (text: string) => string,
  copies: Map<object, unknown>,
): unknown {
  if (typeof value === "string") return sanitizeText(prepare(value));
  if (!isObjectRecord(value)) return value;
  if (copies.has(value)) return copies.get(value);
  copies.set(value, "[circular]");
  const copy = Array.isArray(value)
    ? value.map((item) => sanitize(item, prepare, copies))
    : Object.fromEntries(
        Object.entries(value).map(([key, member]) => [
          key,
          isContentKey(key)
            ? `[REDACTED:${redactionHash(member)}]`
            : sanitize(member, prepare, copies),
        ]),
      );
  copies.set(value, copy);
  return copy;
}

function sanitizeText(text: string): string {
  const withoutPaths = LOCAL_PATH_PATTERNS.reduce(
    (rest, pattern) => rest.replace(pattern, (path) => `[local-path:${redactionHash(path)}]`),
    text,
  );
  // Support needs the SQL of a failed session.
  if (withoutPaths.startsWith(`${AGENT_RUNTIME_PREFIX} session-error `)) return withoutPaths;
  const withoutSql = replaceSqlSpans(withoutPaths);
  return withoutSql.startsWith(AGENT_RUNTIME_PREFIX) && AGENT_RUNTIME_CONTENT.test(withoutSql)
    ? `${AGENT_RUNTIME_PREFIX} redacted opencode log ${redactionHash(text)}`
    : withoutSql;
}

/**
 * Replaces each piece of SQL with a tag. A piece begins with an opening word, and ends
 * `MAX_SQL_TAIL` characters after the last inner word that follows within `MAX_SQL_GAP`. A single
 * regular expression could do that too, but would be very slow in a text full of opening words.
 */
function replaceSqlSpans(text: string): string {
  const parts: string[] = [];
  let doneUntil = 0;
  let inner = findWord(SQL_INNER_WORD, text, 0);
  let opening = findWord(SQL_OPENING_WORD, text, 0);
  while (opening !== null && inner !== null) {
    let end = opening.end;
    while (inner !== null && inner.start <= opening.end + MAX_SQL_GAP) {
      if (inner.start > opening.start) end = inner.end + MAX_SQL_TAIL;
      inner = findWord(SQL_INNER_WORD, text, inner.end);
    }
    if (end > opening.end) {
      const span = text.slice(opening.start, end);
      parts.push(text.slice(doneUntil, opening.start), `[sql:${redactionHash(span)}]`);
      doneUntil = end;
    }
    opening = findWord(SQL_OPENING_WORD, text, end);
  }
  return parts.join("") + text.slice(doneUntil);
}

function findWord(
  words: RegExp,
  text: string,
  from: number,
): { start: number; end: number } | null {
  words.lastIndex = from;
  const found = words.exec(text);
  return found && { start: found.index, end: words.lastIndex };
}

function hashedText(value: unknown): string {
  try {
    if (value instanceof Error) return `${value.name}:${value.message}`;
    const members = isObjectRecord(value) ? Object.keys(value).toSorted() : null;
    return JSON.stringify(value, members) || plainText(value);
  } catch {
    return plainText(value);
  }
}

/** Returns the message if it is a fixed text, which contains nothing private. */
function knownMessage(tag: string | undefined, message: string): string | undefined {
  const isDenial = tag === "DcpSandboxAccessDeniedError";
  if (isDenial && message === DENIED_DYNAMIC_IMPORT) return DENIED_DYNAMIC_IMPORT;
  return (isDenial || tag === "PluginLoadError") && message.startsWith(DENIED_IMPORT)
    ? DENIED_IMPORT
    : undefined;
}

function isContentKey(key: string): boolean {
  const name = key.toLowerCase();
  return CONTENT_LOG_KEYS.has(name) && !SAFE_LOG_KEYS.has(name);
}

function lowerCaseSet(...names: readonly (readonly string[])[]): ReadonlySet<string> {
  return new Set(names.flat().map((name) => name.toLowerCase()));
}
