import type { ServerResponse } from "node:http";
import { expect, it } from "vitest";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import type { FailedDownload } from "../desktop.ts";
import { openTestWindows } from "../testing/test-window.ts";

it("reports a failed download, but none that the user cancels", async () => {
  const test = await openTestWindows();
  try {
    const heard: FailedDownload[] = [];
    test.webSession.observeFailedDownloads((failures) => heard.push(...failures));
    const begin = (response: ServerResponse, file: string) => {
      response.writeHead(200, {
        "Content-Type": "application/octet-stream",
        "Content-Length": 1000,
        "Content-Disposition": `attachment; filename=${file}`,
      });
      response.write("the first half");
    };
    test.answer("/endless", (_request, response) => begin(response, "endless.bin"));
    test.answer("/broken", (_request, response) => {
      begin(response, "broken.bin");
      setImmediate(() => response.destroy());
    });

    const window = test.open();
    await window.page.load(test.site);
    const all = await test.browser.start();
    // Without it, the browser would ask the user for a folder.
    const downloadPath = temporaryFolder();
    const behavior = { behavior: "allow", downloadPath, eventsEnabled: true } as const;
    await all.send("Browser.setDownloadBehavior", behavior);
    all.on("Browser.downloadWillBegin", ({ guid, suggestedFilename }) => {
      if (suggestedFilename === "endless.bin") all.tell("Browser.cancelDownload", { guid });
    });
    for (const path of ["/endless", "/broken"]) {
      // `load` fails, because a download does not leave the current page.
      await window.page.load(`${test.site}${path}`).catch(() => {});
    }
    await expect.poll(() => heard.length).toBe(1);
    expect(heard).toMatchObject([{ file: "broken.bin", reason: /./ }]);
  } finally {
    await test.close();
  }
});
