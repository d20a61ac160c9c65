/**
 * Lets a test run functions in the stand-in's page, inside the real window. Only tests add this route:
 * with it, any website could reach the desktop through localhost.
 */
import { text } from "node:stream/consumers";
import type { DesktopApi } from "../../src/window-bridge/desktop-api.ts";
import type { Route } from "./route.ts";

export interface RemotePage {
  readonly route: Route;
  /**
   * Runs the function in the page that asks next and gives its result, which must be plain JSON. The
   * function travels as text: it may use its arguments and the browser's globals only.
   */
  run<V extends readonly unknown[], R>(
    fn: (desktop: DesktopApi, ...values: V) => R,
    ...values: V
  ): Promise<Awaited<R>>;
  /**
   * For what ends the document, such as a reload. Completes just before the function runs. That document
   * takes no further task, so none is lost with it.
   */
  leave<V extends readonly unknown[]>(
    fn: (desktop: DesktopApi, ...values: V) => unknown,
    ...values: V
  ): Promise<void>;
}

interface Task extends PromiseWithResolvers<unknown> {
  readonly script: string;
}

export function createRemotePage(): RemotePage {
  const tasks: Task[] = [];
  const queued: number[] = [];
  /** Several can wait, since a page that has gone is noticed late. */
  const waiting: (() => void)[] = [];

  const route: Route = async (request, response) => {
    const [, place, name] = request.url?.split("/") ?? [];
    if (place !== "remote") return false;
    if (name === "next") {
      // A page that reloads leaves its question behind; the next one takes the task.
      if (queued.length === 0) await new Promise<void>((resolve) => waiting.push(resolve));
      if (!response.closed) response.end(String(queued[0]));
      return true;
    }
    const number = Number.parseInt(name ?? "", 10);
    const task = tasks[number];
    if (task === undefined) return false;
    if (request.method === "GET") {
      // Only now is it certain that the page lives: one that has just ended may have been answered above.
      if (queued[0] === number) queued.shift();
      response.writeHead(200, { "content-type": "text/javascript" }).end(task.script);
      return true;
    }
    const { returned, failed } = JSON.parse(await text(request)) as {
      returned?: unknown;
      failed?: string;
    };
    if (failed === undefined) task.resolve(returned);
    else task.reject(new Error(failed));
    response.end();
    return true;
  };

  const add = (script: string) => {
    const task = { ...Promise.withResolvers<unknown>(), script };
    queued.push(tasks.push(task) - 1);
    for (const wakeUp of waiting.splice(0)) wakeUp();
    return task.promise as Promise<never>;
  };
  const call = (fn: unknown, values: readonly unknown[]) =>
    `(${String(fn)})(desktop, ...${JSON.stringify(values)})`;

  return {
    route,
    run: (fn, ...values) => add(`export default (desktop) => ${call(fn, values)};`),
    leave: (fn, ...values) =>
      add(`export default async (desktop) => {
        await fetch("/remote/${tasks.length}", { method: "POST", body: "{}" });
        ${call(fn, values)};
        await new Promise(() => {});
      };`),
  };
}
