/**
 * All mutators of the synced data, as a client runs them. The desktop's bundle contains this file,
 * so its imports must not load a database driver or the sync library's server.
 */
import { defineMutatorsWithType } from "@rocicorp/zero";
import type { SyncedSchema } from "../shared/sync/synced-schema.ts";
import { artifactElementMutators } from "./elements/artifact-element-mutators.ts";
import { admin } from "./namespaces/admin.ts";
import { agentPresets } from "./namespaces/agent-presets.ts";
import { agents } from "./namespaces/agents.ts";
import { autorefresh } from "./namespaces/autorefresh.ts";
import { datasets } from "./namespaces/datasets.ts";
import { favorites } from "./namespaces/favorites.ts";
import { flows } from "./namespaces/flows.ts";
import { metrics } from "./namespaces/metrics.ts";
import { nodes } from "./namespaces/nodes.ts";
import { notifications } from "./namespaces/notifications.ts";
import { projects } from "./namespaces/projects.ts";
import { recents } from "./namespaces/recents.ts";
import { reports } from "./namespaces/reports.ts";
import { setupGuide } from "./namespaces/setup-guide.ts";
import { triggerRules } from "./namespaces/trigger-rules.ts";
import { userPreferences } from "./namespaces/user-preferences.ts";
import { visualizations } from "./namespaces/visualizations.ts";
import { workItems } from "./namespaces/work-items.ts";

/**
 * Each key becomes the namespace of its mutators, and a mutator is known to client and server by
 * namespace and name, such as `projects.createProject`. Renaming a key therefore renames the
 * mutators under it, and a server that still uses the old key would not find them. An import added
 * for a new namespace also ends up in the client's bundle, with all that it loads in turn.
 */
export const clientMutatorDefinitions = {
  artifactElements: artifactElementMutators,
  flows,
  favorites,
  nodes,
  reports,
  autorefresh,
  visualizations,
  agentPresets,
  triggerRules,
  projects,
  agents,
  admin,
  datasets,
  recents,
  userPreferences,
  setupGuide,
  metrics,
  notifications,
  workItems,
};

/**
 * Turns the definitions into callable mutators typed by the synced schema:
 * `projects.createProject(args)` makes a request, which takes effect when it is passed to
 * `mutate`.
 */
export const clientMutatorRegistry =
  defineMutatorsWithType<SyncedSchema>()(clientMutatorDefinitions);
