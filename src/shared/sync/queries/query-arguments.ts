/** Arguments that many named queries take. */
import { z } from "zod";

/** One more than a page of 500, so that a client can see whether there is a next page. */
export const MAX_PAGE_LIMIT = 501;

export const pageLimit = (defaultLimit: number) =>
  z.int().min(1).max(MAX_PAGE_LIMIT).default(defaultLimit);

export const noArguments = z.object({});
