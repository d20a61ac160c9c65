/**
 * The members of the platform's global object `pageBridge` that this folder uses. They are declared
 * here so that this folder need not import the platform.
 */
export interface BridgeMessage {
  readonly values: readonly unknown[];
  readonly ports: readonly MessagePort[];
}

export interface Bridge {
  readonly pageArguments: readonly string[];
  invoke(channel: string, ...values: unknown[]): Promise<unknown>;
  send(channel: string, ...values: unknown[]): void;
  on(channel: string, listener: (message: BridgeMessage) => void): () => void;
  pathOfFile(file: File): Promise<string>;
}
