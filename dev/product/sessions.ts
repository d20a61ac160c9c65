/**
 * Who is signed in to the stand-in. The page identifies its session by a cookie, every other client
 * by a token.
 */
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

/** All sessions, by the value of their cookie. */
export type Sessions = Map<string, Session>;

export const PERSON: Person = { name: "Ada Lovelace", userId: "ada", orgId: "stand-in" };

/** Returns the person whose token the request carries. */
export function callerOf(sessions: Sessions, request: IncomingMessage): Person | undefined {
  return sessions.values().find(({ token }) => token === bearerToken(request))?.person;
}
