/**
 * Starts the stand-in for the product for one test file, whose tests can run functions in its page.
 */
import { afterAll } from "vitest";
import { startEntryPage } from "../product/entry-page.ts";
import { createRemotePage, type RemotePage } from "../product/remote-page.ts";
import type { Route } from "../product/route.ts";
import { startProduct } from "../product/server.ts";

export interface TestProduct {
  readonly page: RemotePage;
  readonly origin: string;
  /** Environment variables for applications that show this product. */
  readonly env: { readonly VITE_PORT: string };
  /** For the build settings of applications that show this product. */
  readonly devEntryPort: number;
}

/**
 * Must be called at the top of a test file. The product closes when the tests of the file have
 * ended.
 */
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
