/**
 * What the application's bridge script finds in its own world of the window, as the global
 * `pageBridge`. The script's folder does not import this file: it declares the members that it uses,
 * and this object fits by shape.
 */
export interface PageBridge {
  readonly pageArguments: readonly string[];
  invoke(channel: string, ...values: unknown[]): Promise<unknown>; // fails with the main process's message
  send(channel: string, ...values: unknown[]): void;
  on(channel: string, listener: (message: PageMessage) => void): () => void;
  expose(globalName: string, api: object): void; // values, functions and groups of them
  pathOfFile(file: File): Promise<string>; // "" for a file that the page made itself
}
export interface PageMessage {
  readonly values: readonly unknown[];
  readonly ports: readonly MessagePort[];
}
