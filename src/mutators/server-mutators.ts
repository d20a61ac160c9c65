/** Every write to the synced data, as the sync server runs it: the client's, with some bodies replaced. */
import { defineMutatorsWithType } from "@rocicorp/zero";
import { Context, Effect, Layer } from "effect";
import type { SyncedSchema } from "../shared/sync/synced-schema.ts";
import { clientMutatorRegistry } from "./client-mutator-registry.ts";
import {
  type ArtifactElementMutators,
  ZeroArtifactElementMutators,
} from "./elements/artifact-element-mutators.ts";
import { admin } from "./server/admin.ts";
import { agents } from "./server/agents.ts";
import { datasets } from "./server/datasets.ts";
import { flows } from "./server/flows.ts";
import { projects } from "./server/projects.ts";
import { reports } from "./server/reports.ts";
import { workItems } from "./server/work-items.ts";

export function serverMutatorOverrides(artifactElements: ArtifactElementMutators) {
  return { artifactElements, flows, projects, agents, admin, datasets, reports, workItems };
}

/** Takes plain definitions: with the leaves of a registry the merge overflows the stack. */
export function buildServerMutators(artifactElements: ArtifactElementMutators) {
  return defineMutatorsWithType<SyncedSchema>()(
    clientMutatorRegistry,
    serverMutatorOverrides(artifactElements),
  );
}

export class ZeroServerMutators extends Context.Tag("zero-mutators/ZeroServerMutators")<
  ZeroServerMutators,
  ReturnType<typeof buildServerMutators>
>() {}

export const layer = Layer.effect(
  ZeroServerMutators,
  Effect.map(ZeroArtifactElementMutators, buildServerMutators),
);
