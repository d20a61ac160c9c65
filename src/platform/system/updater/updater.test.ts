import { createHash, createPrivateKey, sign } from "node:crypto";
import {
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { getCACertificates, setDefaultCACertificates } from "node:tls";
import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { temporaryFolder } from "../../../base/testing/temporary-folder.ts";
import { startUpdateServer } from "../../testing/update-server.ts";
import { findOwnAppImage } from "./appimage-replacement.ts";
import { isNewer } from "./update-feed.ts";
import { createUpdater } from "./updater.ts";

const NEW_IMAGE = Buffer.from("the new image");
const target = `${process.platform}-${process.arch}`;
const [, startedScript] = process.argv;

const server = await startUpdateServer();
afterAll(() => server.close());
const certificate = readFileSync(server.certificateFile, "utf8");
setDefaultCACertificates([...getCACertificates("default"), certificate]);

let folder: string;
let image: string;

/** Sets up this process as if it ran from an AppImage. */
beforeEach(() => {
  folder = temporaryFolder();
  image = join(folder, "Kelto.AppImage");
  const mounted = join(folder, "mounted");
  mkdirSync(mounted);
  writeFileSync(image, "the old image");
  chmodSync(image, 0o755);
  writeFileSync(join(mounted, "main.js"), "");
  process.argv[1] = join(mounted, "main.js");
  vi.stubEnv("APPIMAGE", image);
  vi.stubEnv("APPDIR", mounted);
  server.answers.clear();
  server.answers.set("/new", NEW_IMAGE);
});
afterEach(() => {
  process.argv[1] = startedScript!;
  vi.unstubAllEnvs();
});

const update = {
  version: "2.0.0",
  target,
  url: `${server.origin}/new`,
  sha256: createHash("sha256").update(NEW_IMAGE).digest("hex"),
  size: NEW_IMAGE.length,
};

function answerWith(signed: string, changed = signed) {
  const key = createPrivateKey(readFileSync(server.signingKeyFile));
  const signature = sign(null, Buffer.from(signed), key).toString("base64");
  server.answers.set("/feed.json", JSON.stringify({ signed: changed, signature }));
}

function start(feed: Parameters<typeof createUpdater>[1] = server.feed) {
  const events: unknown[] = [];
  const app = {
    version: "1.9.0",
    quit: () => void events.push("quit"),
    appImage: findOwnAppImage(),
  };
  const updater = createUpdater(app, feed);
  for (const event of ["available", "notAvailable", "downloaded", "quittingForUpdate"] as const) {
    updater.on(event, (value) => events.push([event, value]));
  }
  updater.on("error", (error) => events.push(error.message));
  return { updater, events };
}
const installed = () => readFileSync(image, "utf8");
const files = () => readdirSync(folder).sort();

describe.runIf(process.platform === "linux")("the updater of an AppImage", () => {
  it("downloads the signed update, and installs it when the application ends", async () => {
    answerWith(JSON.stringify(update));
    const { updater, events } = start();
    await updater.check();
    await updater.download();
    expect(installed()).toBe("the old image");
    updater.quitAndInstall();
    updater.installAtExit();
    expect(events).toEqual([
      ["available", { version: "2.0.0" }],
      ["downloaded", { version: "2.0.0" }],
      ["quittingForUpdate", {}],
      "quit",
    ]);
    expect(installed()).toBe("the new image");
    expect(statSync(image).mode & 0o777).toBe(0o755);
    expect(files()).toEqual(["Kelto.AppImage", "mounted"]);
  });

  it("goes on with a download whose connection breaks", async () => {
    answerWith(JSON.stringify(update));
    let isBroken = false;
    server.answers.set("/new", ({ headers }, response) => {
      const start = Number(/^bytes=(\d+)-$/.exec(headers.range ?? "")?.[1] ?? 0);
      response.writeHead(start > 0 ? 206 : 200, { "content-length": NEW_IMAGE.length - start });
      if (isBroken) return response.end(NEW_IMAGE.subarray(start));
      isBroken = true;
      return response.write(NEW_IMAGE.subarray(0, 3), () => response.destroy());
    });
    const { updater, events } = start();
    await updater.check();
    await updater.download();
    expect(events.at(-1)).toEqual(["downloaded", { version: "2.0.0" }]);

    server.answers.set("/new", (_request, response) => {
      server.answers.delete("/new");
      response.write("the", () => response.destroy());
    });
    await expect(updater.download()).rejects.toThrow("could not be downloaded");
  });

  it.each([
    ["the running version", { ...update, version: "1.9.0" }],
    ["an older version", { ...update, version: "1.8.9" }],
    ["a version for another system", { ...update, target: "other-x64" }],
    ["no update", { version: "2.0.0", target }],
    ["nothing", null],
  ])("offers nothing when the maker signed %s", async (_, record) => {
    answerWith(JSON.stringify(record));
    const { updater, events } = start();
    await updater.check();
    expect(events).toEqual([["notAvailable", {}]]);
  });

  it.each<[string, () => void, string]>([
    [
      "was changed",
      () => answerWith(JSON.stringify(update), JSON.stringify({ ...update, version: "3.0.0" })),
      "not signed",
    ],
    ["is no record", () => server.answers.set("/feed.json", "<html>"), "not signed"],
    ["never ends", () => server.answers.set("/feed.json", "x".repeat(100_000)), "not signed"],
    ["is missing", () => {}, '404 "method: GET url: https://127.0.0.1'],
    [
      "redirects to an unencrypted server",
      () =>
        server.answers.set("/feed.json", (_, response) =>
          response.writeHead(302, { location: "http://127.0.0.1:1/" }).end(),
        ),
      "does not begin with https",
    ],
    [
      "breaks off",
      () => server.answers.set("/feed.json", (request) => request.socket.destroy()),
      "cannot be reached",
    ],
  ])("fails when the feed %s", async (_, prepare, message) => {
    prepare();
    const { updater, events } = start();
    await expect(updater.check()).rejects.toThrow(message);
    expect(events).toEqual([]);
  });

  it.each<[string, string | Uint8Array | undefined, string]>([
    ["longer", Buffer.concat([NEW_IMAGE, NEW_IMAGE]), "damaged or altered"],
    ["shorter", NEW_IMAGE.subarray(1), "damaged or altered"],
    ["another", "the bad image", "damaged or altered"],
    ["missing", undefined, "404"],
  ])("deletes a download that is %s, and can try again", async (_, content, message) => {
    answerWith(JSON.stringify(update));
    if (content === undefined) server.answers.delete("/new");
    else server.answers.set("/new", content);
    const { updater, events } = start();
    await updater.check();
    await expect(updater.download()).rejects.toThrow(message);
    expect(files()).toEqual(["Kelto.AppImage", "mounted"]);
    expect(() => updater.quitAndInstall()).toThrow("has been deleted");
    updater.installAtExit();
    expect(installed()).toBe("the old image");
    server.answers.set("/new", NEW_IMAGE);
    await updater.download();
    expect(events.at(-1)).toEqual(["downloaded", { version: "2.0.0" }]);
  });

  it("fails when the download's file cannot be created, and can try again", async () => {
    answerWith(JSON.stringify(update));
    const { updater, events } = start();
    await updater.check();
    renameSync(folder, `${folder} moved`);
    const failure = await updater.download().catch(String);
    renameSync(`${folder} moved`, folder);
    expect(failure).toContain("The update could not be downloaded. Please retry.");
    await updater.download();
    expect(events.at(-1)).toEqual(["downloaded", { version: "2.0.0" }]);
  });

  it("does not install a file that was changed after the download", async () => {
    answerWith(JSON.stringify(update));
    writeFileSync(join(folder, ".Kelto.AppImage.update"), "left by an earlier run");
    const { updater, events } = start();
    await updater.check();
    await updater.download();
    writeFileSync(join(folder, ".Kelto.AppImage.update"), "the bad image");
    updater.installAtExit();
    expect(events.at(-1)).toContain("was changed");
    expect(installed()).toBe("the old image");
  });

  it.each<[string, () => void]>([
    ["is no AppImage", () => vi.stubEnv("APPIMAGE", undefined)],
    ["was started from an AppImage's terminal", () => (process.argv[1] = startedScript!)],
  ])("finds no update, without an error, when the application %s", async (_, prepare) => {
    prepare();
    answerWith(JSON.stringify(update));
    const { updater, events } = start();
    await updater.check();
    expect(events).toEqual([["notAvailable", {}]]);
  });

  it("refuses a feed without encryption or with another kind of key", () => {
    expect(() => start({ ...server.feed, url: "http://updates.test/" })).toThrow("https");
    expect(() => start({ ...server.feed, publicKey: "" })).toThrow("Failed to read");
  });
});

it.each([
  ["1.10.0", "1.9.9", true],
  ["1.0.0", "1.0.0", false],
  ["1.0.0", "1.0.0-rc.1", true],
  ["1.0.0-rc.10", "1.0.0-rc.9", true],
  ["1.0.0-rc.1", "1.0.0", false],
  ["0.9.0", "1.0.0-rc.1", false],
  ["1.0.1", "1.0.0+45", true],
  ["1.0.1+2", "1.0.0", true],
  ["1.0.0+46", "1.0.0+45", false],
  ["latest", "1.0.0", false],
])("%s is newer than %s: %s", (version, than, expected) => {
  expect(isNewer(version, than)).toBe(expected);
});
