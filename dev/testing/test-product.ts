/** The stand-in of the product for a test file: its page does what the tests say. */
import { afterAll } from "vitest";
import { startEntryPage } from "../product/entry-page.ts";
import { createRemotePage, type RemotePage } from "../product/remote-page.ts";
import type { Route } from "../product/route.ts";
import { startProduct } from "../product/server.ts";

export interface TestProduct {
  readonly page: RemotePage;
  readonly origin: string;
  /** For the environment of the applications that show it. */
  readonly env: { readonly VITE_PORT: string };
  /** For their build settings. */
  readonly devEntryPort: number;
}

/** Call it at the top of a test file, which closes it at its end. */
export async function startTestProduct(...routes: readonly Route[]): Promise<TestProduct> {
  const page = createRemotePage();
  const product = await startProduct({ port: 0, remote: page, routes });
  const entryPage = await startEntryPage(`${product.origin}/`);
  afterAll(async () => {
    entryPage.close();
    await product.close();
  });
  const { origin } = product;
  return { page, origin, env: { VITE_PORT: new URL(origin).port }, devEntryPort: entryPage.port };
}
