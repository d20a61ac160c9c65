/** Runs the functions that a test sends to this page. The server allows this only for tests. */
import { errorMessage } from "../../../src/base/error-cause.ts";
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";

export async function obeyTests(desktop: DesktopApi | undefined): Promise<void> {
  for (;;) {
    const next = await fetch("/remote/next");
    const task = await next.text();
    const answer = await import(`/remote/${task}.js`)
      .then((script: { default(desktop: DesktopApi | undefined): unknown }) =>
        script.default(desktop),
      )
      .then(
        (returned) => ({ returned }),
        (error: unknown) => ({ failed: errorMessage(error) }),
      );
    await fetch(`/remote/${task}`, { method: "POST", body: JSON.stringify(answer) });
  }
}
