import { expect, it, onTestFinished, vi } from "vitest";
import { startVendors } from "../../../../dev/vendors/server.ts";
import { allowSnowflakeSignIn, snowflakeStandIn } from "../../../../dev/vendors/snowflake.ts";
import { temporaryFolder } from "../../../base/testing/temporary-folder.ts";
import { getSnowflakeConnection, releaseSnowflakeConnection } from "./connections.ts";

vi.mock("../auth-bridge-client.ts", () => {
  const credentials = new Map<string, string>();
  return {
    openAuthBrowser: async ({ url }: { url: string }) => {
      void allowSnowflakeSignIn(url);
      return { opened: true };
    },
    snowflakeCredRead: async (key: string) => credentials.get(key) ?? null,
    snowflakeCredWrite: async (key: string, value: string) => void credentials.set(key, value),
    snowflakeCredRemove: async (key: string) => void credentials.delete(key),
  };
});

it("replaces an idle connection that has ended, for example while the computer slept", async () => {
  vi.stubEnv("USER_DATA_PATH", temporaryFolder());
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  const snowflake = snowflakeStandIn();
  const vendors = await startVendors(snowflake.route);
  vendors.leadThisProcess();
  onTestFinished(async () => {
    vi.useRealTimers().restoreAllMocks().unstubAllEnvs();
    await vendors.close();
  });
  const use = async () => {
    const connection = await getSnowflakeConnection({ account: "acme" });
    releaseSnowflakeConnection(connection);
    return connection;
  };

  const first = await use();
  snowflake.expireSession();
  vi.useFakeTimers({ toFake: ["Date"] }).setSystemTime(Date.now() + 3_600_000);
  expect(await use()).toBe(first);
  snowflake.endSessions();
  vi.setSystemTime(Date.now() + 3_600_000);
  expect(await use()).not.toBe(first);
  expect(snowflake.sessions).toBe(2);
});
