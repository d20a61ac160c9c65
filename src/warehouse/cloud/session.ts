/** Who is signed in to the cloud, and the client that speaks for them. Work reads both anew at each call. */
import type { TRPCUntypedClient } from "@trpc/client";
import type { AnyTRPCRouter } from "@trpc/server";
import { Schema } from "effect";
import type { ZeroAuthInputSchema } from "../../contract/desktop-contract/sign-in.ts";

export type CloudIdentity = typeof ZeroAuthInputSchema.Type;
export type ProductApiClient = TRPCUntypedClient<AnyTRPCRouter>;
export type ClerkTokenProvider = () => Promise<string | null | undefined>;

export class DesktopZeroAuthUnavailableError extends Schema.TaggedError<DesktopZeroAuthUnavailableError>()(
  "DesktopZeroAuthUnavailableError",
  { message: Schema.String },
) {}

/** The listener sets and clears them. */
export const session: {
  identity: CloudIdentity | undefined;
  api: ProductApiClient | undefined;
} = { identity: undefined, api: undefined };

let tokenProvider: ClerkTokenProvider | undefined;

export function setClerkTokenProvider(provider: ClerkTokenProvider): void {
  tokenProvider = provider;
}

/** The window's token, or the last one when the window has none to give. */
export async function getFreshIdentityToken(): Promise<string> {
  const fresh = await tokenProvider?.().catch((error: unknown) => {
    console.warn(
      "[desktop-zero] Failed to get fresh Clerk token from renderer, using cached:",
      error,
    );
  });
  if (fresh && session.identity) session.identity = { ...session.identity, clerkToken: fresh };
  const token = fresh || session.identity?.clerkToken;
  if (!token) throw new DesktopZeroAuthUnavailableError({ message: "No Clerk token available" });
  return token;
}

const IDENTIFYING = [
  "userId",
  "orgId",
  "apiBaseUrl",
  "zeroCacheUrl",
  "queryURL",
  "mutateURL",
] as const;

/** All but the token is equal. */
export function sameDesktopZeroIdentity(one: CloudIdentity, other: CloudIdentity | undefined) {
  return IDENTIFYING.every((field) => one[field] === other?.[field]);
}
