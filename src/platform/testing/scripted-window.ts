/** Windows without a browser: a test moves and closes them as their user does. */
import type { AppWindow, Bounds, WindowEvent, WindowOptions, Windows } from "../desktop.ts";
import { Listeners } from "../listeners.ts";
import type { PageCalls } from "../page-channels.ts";
import { createScriptedPage, type AddressBehaviour, type ScriptedPage } from "./scripted-page.ts";

export interface ScriptedWindow extends AppWindow {
  readonly page: ScriptedPage;
  readonly options: WindowOptions;
  readonly isShown: boolean;
  readonly hasFocus: boolean;
  /** Moves and resizes. */
  place(bounds: Partial<Bounds>): void;
  minimize(): void;
  close(): void;
}
export interface ScriptedWindows extends Windows {
  open(options: WindowOptions): ScriptedWindow;
  readonly all: readonly ScriptedWindow[];
}

export function createScriptedWindows(
  channels: PageCalls,
  addresses: ReadonlyMap<string, AddressBehaviour>,
  onAllClosed: () => void,
): ScriptedWindows {
  const open = new Set<ScriptedWindow>();
  return {
    open(options) {
      const window = openWindow(options, channels, addresses);
      open.add(window);
      window.on("closed", () => open.delete(window));
      window.page.on("closed", () => {
        if (open.size === 0) onAllClosed(); // runs after the window's own listeners
      });
      return window;
    },
    get all() {
      return [...open];
    },
  };
}

function openWindow(
  options: WindowOptions,
  channels: PageCalls,
  addresses: ReadonlyMap<string, AddressBehaviour>,
): ScriptedWindow {
  const events = new Listeners<Record<WindowEvent, void>>();
  const { page, close } = createScriptedPage({
    channels,
    addresses,
    pageArguments: options.pageArguments,
  });
  let bounds: Required<Bounds> = { x: 210, y: 130, ...options.bounds };
  let isShown = false;
  let hasFocus = false;

  page.on("closed", () => {
    events.emit("closing", undefined);
    events.emit("closed", undefined);
  });
  const stopWaiting = page.on("navigated", () => {
    stopWaiting();
    queueMicrotask(() => events.emit("readyToShow", undefined));
  });
  return {
    page,
    options,
    get isClosed() {
      return page.isClosed;
    },
    get bounds() {
      return bounds;
    },
    get isShown() {
      return isShown;
    },
    get hasFocus() {
      return hasFocus;
    },
    show({ focus } = { focus: true }) {
      isShown = true;
      hasFocus ||= focus;
    },
    restoreAndFocus() {
      isShown = true;
      hasFocus = true;
    },
    on: (event, listener) => events.on(event, listener),

    place(changed) {
      const before = bounds;
      const { width, height } = options.minimumSize;
      bounds = { ...bounds, ...changed };
      bounds.width = Math.max(bounds.width, width);
      bounds.height = Math.max(bounds.height, height);
      if (bounds.x !== before.x || bounds.y !== before.y) events.emit("moved", undefined);
      if (bounds.width !== before.width || bounds.height !== before.height) {
        events.emit("resized", undefined);
      }
    },
    minimize() {
      isShown = false;
      hasFocus = false;
    },
    close,
  };
}
