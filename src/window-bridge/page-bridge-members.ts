/** The members of the platform's side in the window that this folder uses; its object fits by shape. */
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
