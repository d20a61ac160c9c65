/**
 * The global `pageBridge`, with which the application's bridge script reaches the main process. The
 * script's folder does not import this file: it declares the members that it uses.
 */
export interface PageBridge {
  readonly pageArguments: readonly string[];
  // A failure has the main process's message.
  invoke(channel: string, ...values: unknown[]): Promise<unknown>;
  send(channel: string, ...values: unknown[]): void;
  on(channel: string, listener: (message: PageMessage) => void): () => void;
  // `api` can contain values, functions, and objects that contain these.
  expose(globalName: string, api: object): void;
  pathOfFile(file: File): Promise<string>; // "" for a file that the page made itself
}
export interface PageMessage {
  readonly values: readonly unknown[];
  readonly ports: readonly MessagePort[];
}
