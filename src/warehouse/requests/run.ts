/** One work request from its claim to its end. Whatever goes wrong on the way, the cloud is told. */
import { Either } from "effect";
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { recordOrEmpty } from "../../base/untyped-values.ts";
import { type PickUpOutcome, pickUpRequest, sendRequestHeartbeat } from "../cloud/product-api.ts";
import { session } from "../cloud/session.ts";
import { isLegacyAutoSyncPaused } from "../preferences/local-sources.ts";
import { registerAuthRequestContext } from "../sign-in/request-contexts.ts";
import type { RequestBookkeeping } from "./bookkeeping.ts";
import { formatErrorCauseChain } from "./cause-chain.ts";
import { submitDesktopQueryFailure } from "./completion.ts";
import { executeWork } from "./executors.ts";
import { decodeWork, type DesktopQueryRequest, PROVIDER_NAMES, providerOf } from "./records.ts";
import { decodeWarehouse } from "./warehouses.ts";

const HEARTBEAT_MS = 10_000;

/** For a pending request that is not in progress here. Never fails. */
export async function runDesktopQueryRequest(
  books: RequestBookkeeping,
  row: DesktopQueryRequest,
): Promise<PickUpOutcome> {
  const { id } = row;
  books.inProgress.add(id); // before anything is awaited: the same row can arrive again at once
  let isClaimed = false;
  let unregisterContext: (() => void) | undefined;
  try {
    isClaimed = await claimDesktopQueryRequest(id);
    if (!isClaimed) return "over";
    unregisterContext = registerSignInContext(row);
    await withDesktopQueryHeartbeat(id, () => decodeAndExecute(books, row));
    return "over";
  } catch (error) {
    const causeChain = formatErrorCauseChain(error);
    console.error(`[desktop-zero] Request ${id} failed:`, error, { causeChain });
    await submitDesktopQueryFailure(id, errorMessageWithCause(error)).catch((refusal: unknown) => {
      console.error(`[desktop-zero] Failed to submit failure for ${id}:`, refusal);
    });
    return isClaimed ? "over" : "cloud-unreachable";
  } finally {
    unregisterContext?.();
    books.inProgress.delete(id);
    books.waitingCancels.delete(id);
  }
}

async function claimDesktopQueryRequest(id: string): Promise<boolean> {
  const { isAccepted, message } = await pickUpRequest(id);
  if (isAccepted) console.info(`[desktop-zero] Request ${id} claimed successfully`);
  else console.info(`[desktop-zero] Request ${id} already claimed:`, message);
  return isAccepted;
}

/** So that a sign-in for this request opens no browser once the user has switched its source off. */
function registerSignInContext(row: DesktopQueryRequest): (() => void) | undefined {
  const { id, databaseConfigId, requestType, requestParams } = row;
  const { identity } = session;
  if (identity === undefined || !(databaseConfigId || isLegacyAutoSyncPaused())) return undefined;
  const { host, account, projectId } = recordOrEmpty(requestParams);
  return registerAuthRequestContext({
    provider: providerOf(requestParams),
    orgId: identity.orgId,
    databaseConfigId: databaseConfigId ?? undefined,
    requestId: id,
    requestType,
    host: [host, account, projectId].find((value) => typeof value === "string"),
  });
}

async function withDesktopQueryHeartbeat(id: string, work: () => Promise<void>): Promise<void> {
  const beat = () =>
    void sendRequestHeartbeat(id).catch((error: unknown) => {
      console.warn(
        `[desktop-zero] heartbeat for ${id} failed (best-effort): ${errorMessageWithCause(error)}`,
      );
    });
  beat();
  const timer = setInterval(beat, HEARTBEAT_MS);
  await work().finally(() => clearInterval(timer));
}

async function decodeAndExecute(books: RequestBookkeeping, row: DesktopQueryRequest) {
  const { id, requestType, requestParams } = row;
  const decoded = Either.flatMap(decodeWork(requestParams), (work) =>
    Either.map(decodeWarehouse(requestParams, work.type), (warehouse) => ({ work, warehouse })),
  );
  if (Either.isRight(decoded)) {
    const { work, warehouse } = decoded.right;
    return executeWork({ id, warehouse, books }, work);
  }
  const provider = providerOf(requestParams);
  const named = provider === "snowflake" ? "" : `${PROVIDER_NAMES[provider]} `;
  const message = `Invalid ${named}request params: ${decoded.left}`;
  console.error(`[desktop-zero] ${message}`, { requestId: id, requestType });
  await submitDesktopQueryFailure(id, message);
}
