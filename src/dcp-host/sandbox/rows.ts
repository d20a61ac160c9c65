/** Validates the rows of one execution when they leave the isolate, and sends them on. */
import { Schema } from "effect";
import { isPlainRecord } from "../../base/untyped-values.ts";
import { readPluginJson } from "./plugin-json.ts";

/** Limits the size of all rows together, since the main process keeps them in memory. */
const MAX_BYTES = 1024 * 1024 * 1024;

/** Sends a JSON list of rows. Resolves when the next list can be sent. */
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
