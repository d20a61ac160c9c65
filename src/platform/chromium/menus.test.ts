import { afterAll, beforeAll, describe, expect, it } from "vitest";
import type { MenuItem } from "../desktop.ts";
import type { ChromiumWindow } from "./app-window.ts";
import { createMenus } from "./menus.ts";
import { showNotification } from "./notifications.ts";
import { openTestWindows, runInPage } from "./test-window.ts";

describe("menus and notifications", () => {
  let test: Awaited<ReturnType<typeof openTestWindows>>;
  let window: ChromiumWindow;
  beforeAll(async () => {
    test = await openTestWindows();
    test.answer("/", `<title>Page</title><input value="some text" style="width: 300px">`);
    test.webSession.setPermissions(["notifications", "clipboard-read"], () => {});
    window = test.open();
    await window.page.load(test.site);
  });
  afterAll(() => test.close());

  /** Clicks where a person would see the place. */
  const click = async (x: number, y: number, button: "left" | "right" = "left") => {
    const devTools = await window.page.devTools;
    for (const type of ["mousePressed", "mouseReleased"] as const) {
      await devTools.send("Input.dispatchMouseEvent", { type, x, y, button, clickCount: 1 });
    }
  };
  const FIRST_ITEM = { x: 30, y: 15 }; // from the corner of the menu

  it("runs editing commands from a context menu that the page cannot see", async () => {
    const menus = createMenus(test.windows, () => {});
    const pop = (items: readonly MenuItem[]) =>
      new Promise<boolean>((resolve) => {
        const stop = window.page.on("contextMenu", ({ isEditable }) => {
          stop();
          menus.popUp(items, window);
          resolve(isEditable);
        });
      });
    for (const [role, value] of [
      ["selectAll", "some text"],
      ["cut", ""],
      ["undo", "some text"],
    ] as const) {
      const opened = pop([{ role }]);
      await click(50, 18, "right");
      expect(await opened).toBe(true);
      await expect
        .poll(() => runInPage(window, `return document.documentElement.lastChild.localName`))
        .toBe("div");
      await click(50 + FIRST_ITEM.x, 18 + FIRST_ITEM.y);
      await expect
        .poll(() => runInPage(window, `return document.querySelector("input").value`))
        .toBe(value);
    }
    expect(await runInPage(window, `return document.documentElement.lastChild.localName`)).toBe(
      "body",
    );
  });

  it("quits by the key of the application menu, when that has the role", async () => {
    let quits = 0;
    const menus = createMenus(test.windows, () => quits++);
    const press = async () => {
      const key = { key: "q", windowsVirtualKeyCode: 81, modifiers: 2 };
      const devTools = await window.page.devTools;
      await devTools.send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...key });
      await devTools.send("Input.dispatchKeyEvent", { type: "keyUp", ...key });
    };
    await press();
    menus.setApplicationMenu([{ label: "File", items: [{ role: "quit" }] }]);
    await press();
    await expect.poll(() => quits).toBe(1);
  });

  it("reports a click on a notification", async () => {
    await window.page.runInBridgeWorld(() => {
      const shown: Notification[] = [];
      const { Notification: original } = globalThis;
      Object.assign(globalThis, {
        shown,
        Notification: function (title: string, options: NotificationOptions) {
          const notice = new original(title, options);
          shown.push(notice);
          return notice;
        },
      });
    });
    const clicked = new Promise<void>((onClick) => {
      showNotification(test.windows, { title: "Done", body: "The answer is there", onClick });
    });
    await expect
      .poll(() =>
        window.page.runInBridgeWorld(() => {
          const [notice] = (globalThis as unknown as { shown: Notification[] }).shown;
          notice?.dispatchEvent(new Event("click"));
          return notice && [notice.title, notice.body];
        }),
      )
      .toEqual(["Done", "The answer is there"]);
    await clicked;
  });
});
