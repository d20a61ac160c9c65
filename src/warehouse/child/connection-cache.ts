/**
 * Keeps open connections for reuse. Concurrent callers with the same key share one new connection.
 * Idle connections are closed. A connection in use stays open, even if the cache has dropped it.
 */

const SWEEP_MS = 60_000;
const MAX_IDLE_MS = 4 * 60 * 60 * 1_000;

export interface ConnectionCacheOptions<Connection> {
  readonly logTag: string;
  /** Must not throw. */
  readonly close: (connection: Connection) => void;
  /** Called before a cached connection is reused. Returns false if a new one must replace it. */
  readonly isUsable?: (connection: Connection, idleMs: number) => Promise<boolean>;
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

  /** Returns a connection that the caller must `release`. Caches nothing if `connect` fails. */
  async acquire(key: string, connect: () => Promise<Connection>): Promise<Connection> {
    const opening =
      this.#opening.get(key) ??
      this.#reuseOrOpen(key, connect).finally(() => this.#opening.delete(key));
    this.#opening.set(key, opening);
    const entry = await opening;
    // closed meanwhile, because its last user released it after a `drop`
    if (entry.isClosed) return await this.acquire(key, connect);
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

  /** Removes the connection from the cache. It closes when its last user has released it. */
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
