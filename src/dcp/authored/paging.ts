/**
 * Finds out how to request the next page of an authored source, and which page is the last. An
 * authored source reads an API as its JSON specification says.
 */
import { lookupResponsePath } from "./response-rows.ts";
import { DcpAuthoredRuntimeError } from "./runtime-errors.ts";
import type { DcpAuthoredPagination } from "./source-spec.ts";

/** The values of `{{page.…}}` placeholders. */
export interface PageState {
  /** The number of the request, starting at 0. */
  readonly index?: number;
  readonly cursor?: string;
  readonly page?: number;
  readonly offset?: number;
}

export interface NextPage {
  readonly state: PageState;
  /** The URL that the API has given for this page. It is requested without changes. */
  readonly url?: string;
}

export function firstPage(pagination: DcpAuthoredPagination): NextPage {
  switch (pagination.type) {
    case "page":
      return { state: { page: pagination.startAt } };
    case "offset":
      return { state: { offset: 0 } };
    default:
      return { state: {} };
  }
}

export function pagingParameters(
  pagination: DcpAuthoredPagination,
  state: PageState,
): Array<readonly [name: string, value: string]> {
  switch (pagination.type) {
    case "cursor":
      return state.cursor ? [[pagination.requestParameter, state.cursor]] : [];
    case "page": {
      const { requestParameter, startAt, pageSizeParameter, pageSize } = pagination;
      const page = [requestParameter, String(state.page ?? startAt)] as const;
      return pageSizeParameter === undefined || pageSize === undefined
        ? [page]
        : [page, [pageSizeParameter, String(pageSize)]];
    }
    case "offset":
      return [
        [pagination.requestParameter, String(state.offset ?? 0)],
        [pagination.limitParameter, String(pagination.pageSize)],
      ];
    default:
      return [];
  }
}

/** Returns undefined after the last page. The value at `hasMorePath` must be exactly `true`. */
export function pageAfter(
  pagination: DcpAuthoredPagination,
  { state }: NextPage,
  answer: { readonly body: unknown; readonly url: string },
): NextPage | undefined {
  const isTrue = (path: string) => lookupResponsePath(answer.body, path) === true;
  switch (pagination.type) {
    case "none":
      return undefined;
    case "cursor": {
      const { hasMorePath, responseCursorPath } = pagination;
      const cursor = lookupResponsePath(answer.body, responseCursorPath);
      const hasMore = hasMorePath === undefined || isTrue(hasMorePath);
      return hasMore && cursor && typeof cursor === "string" ? { state: { cursor } } : undefined;
    }
    case "page":
      return isTrue(pagination.hasMorePath)
        ? { state: { page: (state.page ?? pagination.startAt) + 1 } }
        : undefined;
    case "offset":
      return isTrue(pagination.hasMorePath)
        ? { state: { offset: (state.offset ?? 0) + pagination.pageSize } }
        : undefined;
    case "next_url": {
      const next = lookupResponsePath(answer.body, pagination.responseNextUrlPath);
      return next && typeof next === "string"
        ? { state: {}, url: resolveNextPageUrl(next, answer.url) }
        : undefined;
    }
  }
}

/**
 * Refuses another origin than that of the current URL, since the next request contains the source's
 * credentials. Unlike in standard URL resolution, "//other/x" is a path here.
 */
export function resolveNextPageUrl(next: string, current: string): string {
  const [origin] = /^https:\/\/[^/]+/.exec(current) ?? [];
  if (origin === undefined) {
    throw new DcpAuthoredRuntimeError({ message: "Current pagination URL is invalid" });
  }
  if (next.startsWith("/")) return origin + next;
  if (next.startsWith("https://")) {
    if (/^https:\/\/[^/?#]*/.exec(next)?.[0] === origin) return next;
    throw new DcpAuthoredRuntimeError({ message: "Pagination next URL changed origin" });
  }
  if (/^[a-z][a-z0-9+.-]*:/i.test(next)) {
    throw new DcpAuthoredRuntimeError({
      message: "Pagination next URL must be HTTPS or relative",
    });
  }
  const path = current.split(/[?#]/, 1)[0]!;
  return path.slice(0, path.lastIndexOf("/") + 1) + next;
}
