/** Who is signed in to the stand-in. A page shows its session's cookie, everything else its token. */
import type { IncomingMessage } from "node:http";
import { bearerToken } from "../vendors/http.ts";

export interface Person {
  readonly name: string;
  readonly userId: string;
  readonly orgId: string;
}

export interface Session {
  person: Person;
  token: string;
}

/** By the value of their cookie. */
export type Sessions = Map<string, Session>;

export const PERSON: Person = { name: "Ada Lovelace", userId: "ada", orgId: "stand-in" };

/** The one whose token the request bears. */
export function callerOf(sessions: Sessions, request: IncomingMessage): Person | undefined {
  return sessions.values().find(({ token }) => token === bearerToken(request))?.person;
}
