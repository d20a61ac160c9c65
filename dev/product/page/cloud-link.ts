/**
 * Connects the desktop to the cloud while a user is signed in, as the product's web application
 * does.
 */
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import type { CloudState } from "../cloud/records.ts";
import type { Person } from "../sessions.ts";

export type SignedIn = Person & { readonly token: string };

export async function whoIsSignedIn(): Promise<SignedIn | undefined> {
  const person = (await (await fetch("/api/person")).json()) as SignedIn | { name: null };
  return person.name === null ? undefined : person;
}

/**
 * Waits until the cloud has started, and then tells the desktop where it is and who is signed in.
 */
export async function linkDesktopToCloud(desktop: DesktopApi, person: SignedIn): Promise<void> {
  let state: CloudState;
  while ((state = await askCloud<CloudState>("")).status === "starting") await pause(500);
  if (state.status === "failed") throw new Error(`The cloud could not start: ${state.reason}`);
  desktop.onRequestClerkToken(async () => (await whoIsSignedIn())?.token ?? null);
  desktop.sendZeroAuth({
    userId: person.userId,
    orgId: person.orgId,
    clerkToken: person.token,
    apiBaseUrl: location.origin,
    zeroCacheUrl: state.syncUrl,
  });
}

export async function askCloud<Answer>(path: string, posted?: string): Promise<Answer> {
  const response = await fetch(`/api/cloud${path}`, {
    headers: { authorization: `Bearer ${(await whoIsSignedIn())?.token}` },
    ...(posted !== undefined && { method: "POST", body: posted }),
  });
  if (!response.ok) throw new Error(`The cloud answered with status ${response.status}.`);
  return (await response.json()) as Answer;
}

export const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
