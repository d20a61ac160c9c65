/** The present moment, as the files of a workspace note it. */
import { DateTime, Effect } from "effect";

export const nowIso = Effect.map(DateTime.now, DateTime.formatIso);
