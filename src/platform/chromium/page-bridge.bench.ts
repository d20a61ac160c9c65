/**
 * Measures calls from the page, one after the other and side by side, and large bytes sent to it.
 */
import { openTestWindows, runInPage } from "../testing/test-window.ts";

const test = await openTestWindows();
test.channels.handle("echo", (_sender, value) => value);
test.channels.handle("bytes", () => new Uint8Array(32 * 1024 * 1024).fill(1));
test.webSession.allowLoopbackRequests([`http://localhost:*/*`]);
const window = test.open();
await window.page.load(`${test.site}/`);

const median = await runInPage(
  window,
  `const times = [];
   for (let i = 0; i < 2000; i++) {
     const startedAt = performance.now();
     await desktop.invoke("echo", { id: i, name: "row" });
     times.push(performance.now() - startedAt);
   }
   return times.sort((a, b) => a - b)[1000]`,
);
console.log(`bridge call: ${Number(median).toFixed(2)} ms at the median (aim: under 2)`);

const perSecond = await runInPage(
  window,
  `const startedAt = performance.now();
   await Promise.all(Array.from({ length: 10000 }, (_, i) => desktop.invoke("echo", i)));
   return 1e7 / (performance.now() - startedAt)`,
);
console.log(`bridge calls side by side: ${Number(perSecond).toFixed(0)} a second`);

const large = await runInPage(
  window,
  `const times = [];
   for (let i = 0; i < 5; i++) {
     const startedAt = performance.now();
     if ((await desktop.invoke("bytes")).length !== 32 * 1024 * 1024) throw new Error("bytes are missing");
     times.push(performance.now() - startedAt);
   }
   return times.sort((a, b) => a - b)[2]`,
);
console.log(`32 MiB to the page: ${Number(large).toFixed(0)} ms at the median (aim: under 1500)`);
await test.close();
