/**
 * Lets a test run functions in the stand-in's page, inside the real window. Only tests add this
 * route: with it, any website could reach the desktop through localhost.
 */
import { text } from "node:stream/consumers";
import type { DesktopApi } from "../../src/window-bridge/desktop-api.ts";
import type { Route } from "./route.ts";

export interface RemotePage {
  readonly route: Route;
  /**
   * Runs the function in the next page that asks for a task, and returns its result, which must be
   * plain JSON. The function is sent as text, so it can use only its arguments and the browser's
   * globals.
   */
  run<V extends readonly unknown[], R>(
    fn: (desktop: DesktopApi, ...values: V) => R,
    ...values: V
  ): Promise<Awaited<R>>;
  /**
   * Like `run`, for functions that end the document, such as a reload. Resolves just before the
   * function runs. The ending document takes no further task, so no task is lost with it.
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
  /**
   * Functions that wake the requests that wait for a task. Several requests can wait, because the
   * server notices late that a page has closed.
   */
  const waiting: (() => void)[] = [];

  const route: Route = async (request, response) => {
    const [, place, name] = request.url?.split("/") ?? [];
    if (place !== "remote") return false;
    if (name === "next") {
      // A page that reloads leaves its request open. The task is then for the next page.
      if (queued.length === 0) await new Promise<void>((resolve) => waiting.push(resolve));
      if (!response.closed) response.end(String(queued[0]));
      return true;
    }
    const number = Number.parseInt(name ?? "", 10);
    const task = tasks[number];
    if (task === undefined) return false;
    if (request.method === "GET") {
      // The task's number may have been sent to a page that has just closed. So the task leaves the
      // queue only now, when a page requests its script.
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
