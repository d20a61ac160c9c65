/**
 * Shows who is signed in, and a link to sign in or out. The user signs in with their own browser.
 */
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { element, result } from "./elements.ts";

export function signedInPerson(desktop: DesktopApi): HTMLElement {
  return result(describe(desktop));
}

async function describe(desktop: DesktopApi): Promise<Node> {
  const person = (await (await fetch("/api/person")).json()) as { name: string | null };
  if (person.name !== null) {
    const signOut = element("a", { href: "/sign-out" }, "Sign out");
    return element("span", { id: "person" }, `Signed in as ${person.name}. `, signOut);
  }
  const callback = encodeURIComponent(desktop.defaultCallbackUrl);
  return element("a", { id: "sign-in", href: `/sign-in?callback=${callback}` }, "Sign in");
}
