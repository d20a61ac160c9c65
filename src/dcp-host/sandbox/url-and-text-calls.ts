/** Does the work of an isolate's classes for URLs and text encoding, which the engine lacks. */
import { failureText, readPluginJson } from "./plugin-json.ts";

const partsOf = ({
  href,
  origin,
  protocol,
  username,
  password,
  host,
  hostname,
  port,
  pathname,
  search,
  hash,
}: URL) => ({
  href,
  origin,
  protocol,
  username,
  password,
  host,
  hostname,
  port,
  pathname,
  search,
  hash,
});

/** The functions that the URL and text classes in an isolate call synchronously. */
const QUESTIONS = new Map<string, (...values: any[]) => unknown>([
  ["url", (text: string, base?: string) => partsOf(new URL(text, base))],
  [
    "changeUrl",
    (href: string, part: string, value: string) =>
      partsOf(Object.assign(new URL(href), { [part]: value })),
  ],
  [
    "query",
    (pairs: string[][], method: "get", ...values: [string]) => {
      const query = new URLSearchParams(pairs);
      return { result: query[method](...values), pairs: [...query] };
    },
  ],
  [
    "decode",
    (bytes: string, label: string, fatal: boolean, ignoreBOM: boolean) =>
      new TextDecoder(label, { fatal, ignoreBOM }).decode(Buffer.from(bytes, "latin1")),
  ],
]);

export function answerNow(question: string, values: string): string {
  try {
    return JSON.stringify({
      value: QUESTIONS.get(question)!(...(readPluginJson(values).value as unknown[])),
    });
  } catch (error) {
    return failureText(error);
  }
}
