/** Collects the rows of one run, up to the requested number. */
import type { FreeRecord } from "../../contract/fields.ts";
import type { DcpExecuteOptions } from "../../kit/connector.ts";
import { MAX_ROWS } from "./form-fields.ts";

export class RowCollector {
  readonly rows: FreeRecord[] = [];
  readonly #target: number;
  readonly #keys = new Set<string>();

  constructor(input: { readonly maxRows: number }, options: DcpExecuteOptions | undefined) {
    this.#target = Math.min(input.maxRows, MAX_ROWS, options?.limit ?? Infinity);
  }

  get room(): number {
    return Math.max(0, this.#target - this.rows.length);
  }

  get full(): boolean {
    return this.room === 0;
  }

  /** Returns the vendor's largest page size, or less if the whole run needs fewer rows. */
  pageSize(largest: number): number {
    return Math.max(1, Math.min(largest, this.#target));
  }

  /** Ignores the row if the table is full, or if an earlier row has the same key. */
  add(row: FreeRecord, key?: string): void {
    if (this.full || (key !== undefined && this.#keys.has(key))) return;
    if (key !== undefined) this.#keys.add(key);
    this.rows.push(row);
  }
}
