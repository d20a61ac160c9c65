/**
 * Connections that are kept for reuse: callers of one key share one opening, and idle ones are closed. A
 * connection that is in use stays open, whatever becomes of its place here.
 */

const SWEEP_MS = 60_000;
const MAX_IDLE_MS = 4 * 60 * 60 * 1_000;

export interface ConnectionCacheOptions<Connection> {
  readonly logTag: string;
  /** Never fails. */
  readonly close: (connection: Connection) => void;
  /** Asked before a kept connection is given out. Any that it refuses is replaced. */
  readonly isUsable?: (connection: Connection, restedMs: number) => Promise<boolean>;
}

interface Entry<Connection> {
  readonly key: string;
  readonly connection: Connection;
  users: number;
  lastUsed: number;
  isClosed: boolean;
}

export class ConnectionCache<Connection extends object> {
  readonly #options: ConnectionCacheOptions<Connection>;
  readonly #kept = new Map<string, Entry<Connection>>();
  readonly #opening = new Map<string, Promise<Entry<Connection>>>();
  readonly #entries = new WeakMap<Connection, Entry<Connection>>();
  #sweep: NodeJS.Timeout | undefined;

  constructor(options: ConnectionCacheOptions<Connection>) {
    this.#options = options;
  }

  isOpening(key: string): boolean {
    return this.#opening.has(key);
  }

  /** In use until `release`. An opening that fails leaves nothing behind. */
  async acquire(key: string, connect: () => Promise<Connection>): Promise<Connection> {
    const opening =
      this.#opening.get(key) ??
      this.#reuseOrOpen(key, connect).finally(() => this.#opening.delete(key));
    this.#opening.set(key, opening);
    const entry = await opening;
    if (entry.isClosed) return await this.acquire(key, connect); // its last user gave it up just now
    entry.users += 1;
    entry.lastUsed = Date.now();
    return entry.connection;
  }

  release(connection: Connection): void {
    const entry = this.#entries.get(connection)!;
    entry.users -= 1;
    entry.lastUsed = Date.now();
    this.#closeIfOver(entry);
  }

  /** Gives the connection to nobody else. It closes when its last user has released it. */
  drop(key: string): void {
    const entry = this.#kept.get(key);
    this.#kept.delete(key);
    if (this.#kept.size === 0) {
      clearInterval(this.#sweep);
      this.#sweep = undefined;
    }
    if (entry !== undefined) this.#closeIfOver(entry);
  }

  async #reuseOrOpen(key: string, connect: () => Promise<Connection>): Promise<Entry<Connection>> {
    const kept = this.#kept.get(key);
    if (kept !== undefined) {
      const { isUsable = async () => true } = this.#options;
      if (await isUsable(kept.connection, Date.now() - kept.lastUsed)) return kept;
      this.drop(key);
    }
    const connection = await connect();
    const entry = { key, connection, users: 0, lastUsed: Date.now(), isClosed: false };
    this.#kept.set(key, entry);
    this.#entries.set(connection, entry);
    this.#sweep ??= setInterval(() => this.#evictIdle(), SWEEP_MS).unref();
    return entry;
  }

  #closeIfOver(entry: Entry<Connection>): void {
    if (entry.users > 0 || entry.isClosed || this.#kept.get(entry.key) === entry) return;
    entry.isClosed = true;
    this.#options.close(entry.connection);
  }

  #evictIdle(): void {
    for (const { key, users, lastUsed } of this.#kept.values()) {
      if (users > 0 || Date.now() - lastUsed <= MAX_IDLE_MS) continue;
      console.log(`${this.#options.logTag} Evicting idle connection: ${key}`);
      this.drop(key);
    }
  }
}
