/** Every write to the synced data, as a client runs it. */
import { defineMutatorsWithType } from "@rocicorp/zero";
import type { SyncedSchema } from "../shared/sync/synced-schema.ts";
import { triggerRules } from "./namespaces/trigger-rules.ts";

export const clientMutatorRegistry = defineMutatorsWithType<SyncedSchema>()({ triggerRules });
