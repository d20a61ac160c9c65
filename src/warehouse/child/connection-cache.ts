/** Connections that are kept for reuse: callers of one key share one opening, and idle ones are closed. */

const SWEEP_MS = 60_000;
const MAX_IDLE_MS = 4 * 60 * 60 * 1_000;

export class ConnectionCache<Connection> {
  readonly #kept = new Map<string, { readonly connection: Connection; lastUsed: number }>();
  readonly #opening = new Map<string, Promise<Connection>>();
  readonly #evict: (connection: Connection, key: string) => void;
  #sweep: NodeJS.Timeout | undefined;

  /** `evict` closes a connection that was idle for too long. */
  constructor(evict: (connection: Connection, key: string) => void) {
    this.#evict = evict;
  }

  /** Counts as a use. */
  get(key: string): Connection | undefined {
    const entry = this.#kept.get(key);
    if (entry !== undefined) entry.lastUsed = Date.now();
    return entry?.connection;
  }

  isOpening(key: string): boolean {
    return this.#opening.has(key);
  }

  /** Joins an opening that is under way. One that fails leaves nothing behind. */
  open(key: string, connect: () => Promise<Connection>): Promise<Connection> {
    const opening =
      this.#opening.get(key) ??
      connect()
        .then((connection) => this.#keep(key, connection))
        .finally(() => this.#opening.delete(key));
    this.#opening.set(key, opening);
    return opening;
  }

  /** Forgets the connection without closing it. */
  drop(key: string): Connection | undefined {
    const connection = this.#kept.get(key)?.connection;
    this.#kept.delete(key);
    if (this.#kept.size === 0) {
      clearInterval(this.#sweep);
      this.#sweep = undefined;
    }
    return connection;
  }

  #keep(key: string, connection: Connection): Connection {
    this.#kept.set(key, { connection, lastUsed: Date.now() });
    this.#sweep ??= setInterval(() => this.#evictIdle(), SWEEP_MS).unref();
    return connection;
  }

  #evictIdle(): void {
    for (const [key, { connection, lastUsed }] of this.#kept) {
      if (Date.now() - lastUsed <= MAX_IDLE_MS) continue;
      this.drop(key);
      this.#evict(connection, key);
    }
  }
}
