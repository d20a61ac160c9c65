/** The current time in the format that the files of a workspace use: ISO 8601, in UTC. */
import { DateTime, Effect } from "effect";

export const nowIso = Effect.map(DateTime.now, DateTime.formatIso);
