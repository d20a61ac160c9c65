/** The rows of one execution. They are checked as they leave the isolate, and sent on at once. */
import { Schema } from "effect";
import { isPlainRecord } from "../../base/untyped-values.ts";
import { readPluginJson } from "./plugin-json.ts";

/** The main process will hold all rows at once, and must survive that. */
const MAX_BYTES = 1024 * 1024 * 1024;

/** Takes a JSON list, and settles when there is room for the next. */
export type SendRows = (rowsJson: string) => Promise<unknown>;

export class OutgoingRows {
  count = 0;
  #bytes = 0;
  readonly #send: SendRows;

  constructor(send: SendRows) {
    this.#send = send;
  }

  async add(piece: unknown): Promise<void> {
    const text = Schema.decodeUnknownSync(Schema.String)(piece);
    const { value, bytes } = readPluginJson(text);
    if (!Array.isArray(value)) throw new TypeError("The rows of the result are not a list");
    const wrong = value.findIndex((row) => !isPlainRecord(row));
    if (wrong >= 0)
      throw new TypeError(`Row ${this.count + wrong + 1} of the result is not a record`);
    if (this.#bytes + bytes > MAX_BYTES)
      throw new RangeError("The result of the plugin is too large");
    this.count += value.length;
    this.#bytes += bytes;
    await this.#send(text);
  }
}
