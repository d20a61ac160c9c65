import { appendFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import {
  createScriptedDesktop,
  type ScriptedDesktop,
} from "../../platform/testing/scripted-desktop.ts";
import type { ScriptedPage } from "../../platform/testing/scripted-page.ts";
import type { ScriptedWindow } from "../../platform/testing/scripted-window.ts";
import { type LocalCsvRegistry, openLocalCsvRegistry } from "../../shared/local-csv-registry.ts";
import { registerImportChannels } from "./import-channels.ts";
import { createPickedFolders, type PickedFolders } from "./picked-folders.ts";

let desktop: ScriptedDesktop;
let page: ScriptedPage;
let shell: { desktop: ScriptedDesktop; mainWindow: ScriptedWindow | undefined };
let picked: PickedFolders;
let registry: LocalCsvRegistry;
let documents: string;
beforeEach(async () => {
  desktop = createScriptedDesktop();
  const { userData, application } = desktop.app.folders;
  documents = application;
  page = await desktop.openPage("https://app.example/");
  shell = { desktop, mainWindow: desktop.windows.all[0] };
  picked = createPickedFolders();
  registry = openLocalCsvRegistry({
    userDataFolder: userData,
    secretStorage: desktop.secretStorage,
  });
  registerImportChannels(shell, picked, registry);
});
afterEach(() => desktop[Symbol.dispose]());

const orders = { organizationId: "org", datasetId: "orders" };
const copies = (folder: string) => readdirSync(join(desktop.app.folders.userData, folder));
function writeDocument(name: string, content: string): string {
  const path = join(documents, name);
  writeFileSync(path, content);
  return path;
}

describe("picking a CSV file", () => {
  it("describes the picked file, and stores a copy that can be attached to a dataset", async () => {
    const path = writeDocument("Orders.csv", "id,total\n1,2.5\n");
    desktop.dialogs.answer(path);
    const selected = (await page.bridge.invoke("desktop:select-dcp-csv-file")) as {
      localHandle: string;
    };
    const { localHandle } = selected;
    expect(selected).toEqual({
      localHandle,
      displayName: "Orders.csv",
      sizeBytes: 15,
      rowCount: 1,
      columnSchema: [
        { name: "id", type: "integer" },
        { name: "total", type: "number" },
      ],
      checksum: expect.stringMatching(/^[0-9a-f]{64}$/) as string,
    });
    appendFileSync(path, "2,3\n"); // must not change the copy
    await page.bridge.invoke("desktop:bind-local-csv-dataset", { localHandle, ...orders });
    const node = { organizationId: "org", nodeId: "node", versionId: "v1" };
    await page.bridge.invoke("desktop:bind-dcp-csv-node", { localHandle, ...node });
    const attached = await registry.resolveLocalCsvForDataset(orders);
    expect(attached?.displayName).toBe("Orders.csv");
    expect(attached?.storedPath).toMatch(/dcp-files\/csv\/\d+-[0-9a-f]{16}\.csv$/);
    expect(readFileSync(attached!.storedPath, "utf8")).toBe("id,total\n1,2.5\n");
    expect(await registry.resolveLocalCsvForDcpNode(node)).toEqual(attached);
  });

  it("deletes the copy of a CSV file that cannot be registered", async () => {
    desktop.secretStorage.isAvailable = false;
    desktop.dialogs.answer(writeDocument("a.csv", "a\n"));
    await expect(page.bridge.invoke("desktop:select-dcp-csv-file")).rejects.toThrow(
      "The system's keyring is unavailable",
    );
    expect(copies("dcp-files/csv")).toEqual([]);
  });
});

describe("picking a folder", () => {
  const select = () => page.bridge.invoke("desktop:select-folder");

  it("returns the picked folder, allows packing it, and opens the next picker there", async () => {
    desktop.dialogs.answer(`${documents}/`);
    expect(await select()).toBe(`${documents}/`);
    expect([...picked.paths]).toEqual([[documents, documents]]);
    desktop.dialogs.answer(null);
    expect(await page.bridge.invoke("desktop:select-dcp-csv-file")).toBeNull();
    expect(
      desktop.dialogs.shown.map(({ kind, ...dialog }) => [
        kind,
        "startIn" in dialog && dialog.startIn,
      ]),
    ).toEqual([
      ["folder", false],
      ["file", `${documents}/`],
    ]);
  });

  it("returns no folder if the window closes or is missing, or if the picker fails", async () => {
    const error = vi.spyOn(console, "error").mockReturnValue();
    const failure = new Error("No display");
    desktop.dialogs.answer(failure);
    expect(await select()).toBeNull();
    expect(error).toHaveBeenCalledWith("Failed to show folder selection dialog", failure);
    const { bridge } = page;
    const answer = bridge.invoke("desktop:select-folder");
    await expect.poll(() => desktop.dialogs.shown).toHaveLength(2);
    shell.mainWindow!.close();
    expect(await answer).toBeNull();
    shell.mainWindow = undefined;
    expect(await bridge.invoke("desktop:select-folder")).toBeNull();
  });
});

describe("preparing a context file", () => {
  const prepare = (file: object) => page.bridge.invoke("desktop:prepare-local-context-file", file);

  it("stores a copy of the context file, which can be found by its handle", async () => {
    const sourcePath = writeDocument("notes", "Ask Ada");
    const file = (await prepare({ sourcePath })) as { localHandle: string };
    expect(file).toMatchObject({ displayName: "notes", sizeBytes: 7 });
    const found = await registry.resolvePendingLocalCsv({ handle: file.localHandle });
    expect(found?.storedPath).toMatch(/context-files\/\d+-[0-9a-f]{16}\.dat$/);
  });

  it("refuses a folder and an invalid path as context file", async () => {
    mkdirSync(join(documents, "folder"));
    await expect(prepare({ sourcePath: join(documents, "folder") })).rejects.toThrow(
      "Selected path is not a file.",
    );
    await expect(prepare({ sourcePath: "a\0b" })).rejects.toThrow("Path cannot contain null bytes");
  });
});
