/**
 * Replaces four built-in functions that split text. If there are more parts than a list can hold,
 * the engine throws no error but crashes the process, with all its runs. So these versions count
 * the parts first. Plugin code can replace built-in functions later, and pass objects whose text
 * changes. So the originals are saved in advance, and each value is converted to text only once.
 */

/**
 * Runs inside the isolate as source text, like `prepare`. A list can have almost 2 ** 27 items in
 * the engine.
 */
export function guardLists(mostItems = 134_000_000): void {
  const method = (owner: any, name: PropertyKey): any => Function.prototype.call.bind(owner[name]);
  const Pattern = RegExp;
  const SPLIT = Symbol.split;
  const patterns = Pattern.prototype;
  const { parse } = JSON;
  const call = method(Function.prototype, "call");
  const indexOf = method(String.prototype, "indexOf");
  const split = method(String.prototype, "split");
  const exec = method(patterns, "exec");
  const match = method(patterns, Symbol.match);
  const replace = method(patterns, Symbol.replace);
  const isGlobal = method(Object.getOwnPropertyDescriptor(patterns, "global"), "get");
  const codePointAt = method(String.prototype, "codePointAt");

  function countParts(text: string, part: string): number {
    if (part === "") return text.length;
    let count = 0;
    for (let at = indexOf(text, part); at >= 0; at = indexOf(text, part, at + part.length)) count++;
    return count;
  }

  function countMatches(text: string, given: RegExp, enough: number): number {
    const pattern = new Pattern(given); // a copy, which has its own `lastIndex`
    if (!isGlobal(pattern)) return 0;
    let count = 0;
    for (let found; count <= enough && (found = exec(pattern, text)); count++) {
      if (found[0] !== "") continue;
      // After an empty match, goes on behind the next character. An emoji is a pair of units: from
      // its middle, a Unicode pattern would go back to its start, and the loop would never end.
      const isPair = codePointAt(text, pattern.lastIndex) > 0xffff;
      pattern.lastIndex += isPair ? 2 : 1;
      if (isPair) count++;
    }
    return count;
  }

  /** Counts only if the text is long enough to have too many parts, so ordinary calls stay fast. */
  function assertAtMost(most: number, text: string, pattern: string | RegExp): void {
    if (text.length < most) return;
    const count =
      typeof pattern === "string" ? countParts(text, pattern) : countMatches(text, pattern, most);
    if (count > most) throw new RangeError("The text has too many parts to handle them at once");
  }

  String.prototype.split = function (this: any, separator: any, limit?: number) {
    const isShort = typeof this === "string" && this.length < mostItems;
    if (isShort || this === undefined || this === null || separator === undefined)
      return split(this, separator, limit);
    const splitter = separator?.[SPLIT];
    if (splitter !== undefined && splitter !== null) return call(splitter, separator, this, limit);
    const text = `${this}`;
    const part = `${separator}`;
    const most = (limit === undefined ? -1 : limit) >>> 0;
    if (most > mostItems) assertAtMost(mostItems, text, part);
    return split(text, part, most);
  };

  patterns[Symbol.match] = function (given: any) {
    const text = `${given}`;
    assertAtMost(mostItems, text, this);
    return match(this, text);
  };

  patterns[Symbol.replace] = function (given: any, by: any) {
    const text = `${given}`;
    const replacement = typeof by === "function" ? by : `${by}`;
    // The engine stores up to three items per match and per "$1", in a list that grows by doubling.
    const parts = typeof replacement === "string" ? 1 + countParts(replacement, "$") : 1;
    if (replacement !== "") assertAtMost(mostItems / (2 * 3 * parts), text, this);
    return replace(this, text, replacement);
  };

  JSON.parse = (given: any, reviver) => {
    const text = `${given}`;
    assertAtMost(mostItems, text, ",");
    return parse(text, reviver);
  };
}
