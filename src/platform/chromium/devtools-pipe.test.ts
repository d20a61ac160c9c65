import { PassThrough } from "node:stream";
import { expect, it } from "vitest";
import { openDevToolsPipe } from "./devtools-pipe.ts";

it("drops only the message that is too large, in both directions", async () => {
  const [toBrowser, fromBrowser] = [new PassThrough(), new PassThrough()];
  const devTools = openDevToolsPipe(toBrowser, fromBrowser);
  const heard: string[] = [];
  devTools.on("Runtime.bindingCalled", ({ payload }) => heard.push(payload));
  const megabyte = Buffer.alloc(2 ** 20, "x");
  const write = (beginning: string, megabytes: number) => {
    fromBrowser.write(`${beginning}{"payload":"`);
    for (let count = 0; count < megabytes; count++) fromBrowser.write(megabyte);
    fromBrowser.write(`end"}}\0`);
  };

  const answered = devTools.send("Runtime.evaluate", { expression: "" });
  write(`{"method":"Runtime.bindingCalled","params":`, 540); // more than fits into a string
  write(`{"id":1,"result":`, 540);
  write(`{"method":"Runtime.bindingCalled","params":`, 0);
  await expect(answered).rejects.toThrow("Runtime.evaluate: too large");
  await expect.poll(() => heard).toEqual(["end"]);

  const expression = "x".repeat(100 * 2 ** 20);
  await expect(devTools.send("Runtime.evaluate", { expression })).rejects.toThrow("too large");
  expect(toBrowser.readableLength).toBeLessThan(100);
});
