import { expect, it, vi } from "vitest";
import { ActiveQueries } from "./active-queries.ts";

it("a cancel that met a broken connection also ends the second attempt", async () => {
  const queries = new ActiveQueries("Databricks");
  const { started } = queries.begin("r", false);
  started({ label: "first", cancel: () => Promise.reject(new Error("socket hang up")) });
  await queries.cancel("r");
  const cancel = vi.fn<() => Promise<void>>(async () => {});
  started({ label: "second", cancel });
  await queries.cancel("r");
  expect(cancel).toHaveBeenCalledOnce();
});
