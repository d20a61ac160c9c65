import { configDefaults, defineConfig } from "vitest/config";
import { EndToEndFirst } from "./dev/testing/end-to-end-first.ts";

/** They look for processes in `/proc`, or start a Linux keyring. */
const LINUX_ONLY =
  "dev/end-to-end/{start,agent-runtimes-endings,agent-runtimes-folders,pi-chat,pi-application,warehouse}.test.ts";

export default defineConfig({
  test: {
    include: ["{src,dev}/**/*.test.ts"],
    exclude: [...configDefaults.exclude, ...(process.platform === "linux" ? [] : [LINUX_ONLY])],
    globalSetup: [
      "dev/testing/temporary-folder.ts",
      "dev/testing/reserve-sign-in-port.ts",
      "dev/testing/shared-bundle.ts",
    ],
    env: { DISPLAY: "", WAYLAND_DISPLAY: "" }, // no test opens windows among those of the developer
    sequence: { sequencer: EndToEndFirst },
    silent: "passed-only",
    // These limits only end what hangs: on an overloaded machine all takes ten times as long.
    testTimeout: 240_000,
    hookTimeout: 240_000,
    expect: { poll: { timeout: 120_000, interval: 20 } },
  },
});
