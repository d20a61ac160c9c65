/**
 * All mutators of the synced data, as the sync server runs them: the client's mutators, some of
 * them replaced by the server's own.
 */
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

/**
 * `artifactElements` must be plain definitions: merging the mutators of a registry would overflow
 * the stack.
 */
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
