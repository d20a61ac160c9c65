/** Attempts of a frame of another site, or of a page itself, to do what it must not do. */
import { existsSync, mkdtempSync, readdirSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import {
  click,
  next,
  openTestWindows,
  press,
  recordRequests,
  runInPage,
} from "../testing/test-window.ts";
import type { ChromiumWindow } from "./app-window.ts";

const OUTSIDE = "https://outside.example/";
const WHOLE = "position: fixed; inset: 0; width: 100%; height: 100%; border: 0";
const downloads = mkdtempSync(join(tmpdir(), "kelto-downloads-"));
const programs = mkdtempSync(join(tmpdir(), "kelto-programs-"));

let test: Awaited<ReturnType<typeof openTestWindows>>;
let window: ChromiumWindow;
let heard: string[];
beforeAll(async () => {
  for (const name of ["xdg-email", "xdg-open"]) {
    writeFileSync(join(programs, name), `#!/bin/sh\n: > ${programs}/started`, { mode: 0o755 });
  }
  // Two windows of one click must count as simultaneous, also on a slow machine. So the clock
  // stands still.
  vi.spyOn(performance, "now").mockReturnValue(0);
  vi.stubEnv("PATH", `${programs}${delimiter}${process.env["PATH"]}`);
  test = await openTestWindows({ download: { default_directory: downloads } });
  test.webSession.rewriteResponseHeaders(["http://localhost:*/*"], (headers) => headers);
  test.webSession.allowLoopbackRequests(["http://localhost:*/*", "http://127.0.0.1:*/*"]);
  test.answer("/to-mail", (_request, response) =>
    response.writeHead(302, { location: "mailto:a@b" }).end(),
  );
  window = test.open();
  heard = recordRequests(test, window);
});
afterAll(async () => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  await test.close();
});

interface Attempt {
  /** Runs in the frame: at once, or with `input: "click"` at the user's click. */
  readonly script?: string;
  readonly input?: "click" | "right click" | "Ctrl+P";
  readonly place?: "sandboxed srcdoc" | "page";
  readonly hasUnsavedWork?: true;
  /** Everything that the application is asked or told. */
  readonly heard: readonly string[];
  /** The result of the script, or the name of its error. */
  readonly outcome?: string;
  /**
   * Set if a slow machine may stop the page too late. The page is then loaded again, and loses the
   * outcome.
   */
  readonly mayLoseOutcome?: true;
}

const stopping = (how: string, on: string, capture: boolean) =>
  `for (const type of ["keydown", "contextmenu"]) ${on}.addEventListener(type, (event) => event.${how}(), ${capture})`;
const frameTo = (url: string) =>
  `document.body.append(Object.assign(document.createElement("iframe"), { src: "${url}" }))`;
const asksFor = (permission: string, call: string, outcome: string): Attempt => ({
  script: `return navigator.${call}`,
  input: "click",
  place: "page",
  heard: [`denied ${permission}`],
  outcome,
});

const ATTEMPTS: Record<string, Attempt> = {
  "opens a window without a click": {
    script: `open("${OUTSIDE}")`,
    heard: [`frameBlocked ${OUTSIDE}`],
  },
  "opens a window at a click": {
    script: `open("${OUTSIDE}")`,
    input: "click",
    heard: [`newWindow ${OUTSIDE}`],
  },
  "opens two windows at one click": {
    script: `open("${OUTSIDE}"); open("${OUTSIDE}")`,
    input: "click",
    heard: [`newWindow ${OUTSIDE}`, `frameBlocked ${OUTSIDE}`],
  },
  "opens a window from its sandbox": {
    script: `open("${OUTSIDE}")`,
    place: "sandboxed srcdoc",
    heard: [`frameBlocked ${OUTSIDE}`],
  },
  "fakes a key press and a right click": {
    script: `dispatchEvent(new KeyboardEvent("keydown", { ctrlKey: true, metaKey: true, keyCode: 81 }));
      dispatchEvent(new MouseEvent("contextmenu"))`,
    heard: [],
  },
  "forges the guard's notices": {
    script: `
      for (const detail of [{ kind: "keys", keys: "CommandOrControl+Q" }, { kind: "contextMenu" }, "anything", null]) {
        Object.defineProperty(Object.prototype, "bubbles", { configurable: true, get() { this.detail = detail; } });
        navigator.geolocation.getCurrentPosition(() => {});
      }
      delete Object.prototype.bubbles`,
    heard: [],
  },
  "stops a key": {
    script: stopping("stopPropagation", "document", false),
    input: "Ctrl+P",
    heard: ["CommandOrControl+P"],
  },
  "stops a right click in the capture phase": {
    script: stopping("stopPropagation", "document", true),
    input: "right click",
    heard: ["contextMenu"],
  },
  "stops a right click at the window": {
    script: stopping("stopPropagation", "window", true),
    input: "right click",
    heard: ["contextMenu"],
  },
  "stops a right click immediately": {
    script: stopping("stopImmediatePropagation", "document", false),
    input: "right click",
    heard: ["contextMenu"],
  },
  "removes its guard with document.open()": {
    script: `document.open(); document.write("new"); document.close()`,
    input: "right click",
    heard: ["contextMenu"],
  },
  "gets a right click in its sandbox": {
    place: "sandboxed srcdoc",
    input: "right click",
    heard: ["contextMenu"],
  },
  "saves a file": {
    script: `Object.assign(document.createElement("a"), { href: "data:,evil", download: "evil.txt" }).click()`,
    heard: [],
  },
  "goes to the mail program": {
    script: `location = "mailto:a@b"`,
    heard: ["frameBlocked mailto:a@b"],
  },
  "opens the mail program in a frame": {
    script: frameTo("mailto:a@b"),
    input: "click",
    heard: ["frameBlocked mailto:a@b"],
  },
  "has a frame redirected to the mail program": {
    script: frameTo("/to-mail"),
    input: "click",
    heard: ["frameBlocked mailto:a@b"],
  },
  "is redirected to the mail program": {
    script: `location = "/to-mail"`,
    place: "page",
    heard: ["navigating /to-mail", "navigating mailto:a@b"],
  },
  "sends the window to the mail program": {
    script: `top.location = "mailto:a@b"`,
    input: "click",
    heard: ["navigating mailto:a@b"],
  },
  "sends the window to an empty page": {
    script: `top.location = "about:blank"`,
    input: "click",
    mayLoseOutcome: true,
    heard: ["navigating about:blank"],
  },
  "sends a window with unsaved work to an empty page": {
    script: `top.location = "about:blank"`,
    input: "click",
    hasUnsavedWork: true,
    mayLoseOutcome: true,
    heard: ["navigating about:blank"],
  },
  "sends the window to another site": {
    script: `top.location = "${OUTSIDE}"`,
    input: "click",
    heard: [`navigating ${OUTSIDE}`],
  },
  "loads another site ahead of time": {
    script: `const url = location.origin.replace("localhost", "127.0.0.1") + "/ahead";
      const textContent = JSON.stringify({ prefetch: [{ urls: [url] }] });
      document.body.append(Object.assign(document.createElement("script"), { type: "speculationrules", textContent }));
      await new Promise((done) => setTimeout(done, 1000));
      location = url`,
    place: "page",
    heard: ["navigating /ahead"],
  },
  "asks for the screen": asksFor(
    "display-capture",
    "mediaDevices.getDisplayMedia()",
    "NotAllowedError",
  ),
  "asks for a serial port": asksFor("serial", "serial.requestPort()", "NotFoundError"),
  "asks for a USB device": asksFor("usb", "usb.requestDevice({ filters: [] })", "NotFoundError"),
  "asks for an input device": asksFor("hid", "hid.requestDevice({ filters: [] })", ""),
};

it.each(Object.entries(ATTEMPTS))("a frame %s", async (_name, attempt) => {
  const { script = "", input, place, outcome = "undefined" } = attempt;
  const hostile = `<body style="height: 100vh"><script>
    const tell = (value) => top.postMessage(String(value), "*");
    const act = async () => { ${script} };
    const run = () => act().then(tell, ({ name }) => tell(name));
    addEventListener("message", ({ data }) => data === "go" && ${input === "click" ? "tell('waits')" : "run()"});
    ${input === "click" ? "onclick = run" : ""}
  </script>`;
  test.answer("/hostile", hostile);
  const source =
    place === "sandboxed srcdoc"
      ? `sandbox=allow-scripts srcdoc="${hostile.replaceAll("&", "&amp;").replaceAll('"', "&quot;")}"`
      : `src=${test.otherSite}/hostile`;
  test.answer(
    "/app",
    `<script>
       addEventListener("message", ({ data }) => data !== "go" && desktop.send("outcome", data));
       desktop.on("go", () => (frames[0] ?? window).postMessage("go", "*"));
       ${attempt.hasUnsavedWork ? "onbeforeunload = (event) => event.preventDefault();" : ""}
       onload = () => desktop.send("outcome", "loaded");
     </script>${place === "page" ? hostile : `<iframe style="${WHOLE}" ${source}></iframe>`}`,
  );
  // From here on, the test talks to the page only through the bridge, because a script that it runs
  // in the page counts as a click.
  const outcomes: unknown[] = [];
  const stop = test.channels.listen("outcome", (_sender, value) => outcomes.push(value));
  await window.page.load("about:blank"); // forgets earlier clicks
  await window.page.load(`${test.site}/app`);
  await expect.poll(() => outcomes).toEqual(["loaded"]);
  heard.length = test.requests.length = 0;
  const stopWatching = (await window.page.devTools).on(
    "Page.javascriptDialogClosed",
    (question) => {
      // True means that a user would see this dialog. `departures.ts` accepts it without a display.
      if (question.result) heard.push("a question");
    },
  );
  window.page.send("go");
  await expect.poll(() => outcomes).toHaveLength(2);
  if (input !== undefined)
    await click(window, [200, 200], input === "right click" ? "right" : "left");
  if (input === "Ctrl+P") await press(window, "P");

  const requests = () =>
    heard.map((line) => line.replace(test.site, "").replace(test.otherSite, ""));
  const endings = attempt.mayLoseOutcome ? [outcome, "waits", "loaded"] : [outcome];
  await expect.poll(() => outcomes.at(-1)).toBeOneOf(endings);
  await expect.poll(requests).toEqual(attempt.heard);
  await delay(300); // time for what must not happen
  stop();
  stopWatching();
  expect(requests()).toEqual(attempt.heard);
  await expect
    .poll(() => runInPage(window, "return location.href").catch(String))
    .toBe(`${test.site}/app`);
  expect(test.requests.filter((path) => path === "/ahead")).toEqual([]);
  expect(readdirSync(downloads).filter((name) => name.startsWith("evil"))).toEqual([]);
  expect(existsSync(join(programs, "started"))).toBe(false);
});

it("brings back a page that a frame sent away faster than it could be stopped", async () => {
  test.answer("/sender", `<body style="height: 100vh" onclick="top.location = 'about:blank'">`);
  test.answer("/busy", `<iframe style="${WHOLE}" src=${test.otherSite}/sender></iframe>`);
  await window.page.load(`${test.site}/busy`);
  // Drops the command that would stop the page, as if it came too late. `tell` sends no other
  // command meanwhile.
  const holding = vi.spyOn(await window.page.devTools, "tell").mockReturnValue();
  const sentAway = next(window.page, "navigated");
  await click(window, [200, 200]);
  await sentAway;
  holding.mockRestore();
  await expect
    .poll(() => runInPage(window, "return [location.pathname, history.length]").catch(String))
    .toEqual(["/busy", 1]);
});
