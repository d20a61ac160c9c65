/**
 * All operations of the cloud's agent RPC. Declaring them is slow, so no module that is loaded at
 * start-up may import this one. The typed client loads it when a call needs it.
 */
import { AgentAmplitudeRpcGroup } from "./groups/amplitude.ts";
import { AgentConnectionRpcGroup } from "./groups/connections.ts";
import { AgentDatasetRpcGroup } from "./groups/datasets.ts";
import { AgentElementDocumentRpcGroup } from "./groups/element-documents.ts";
import { AgentLifecycleRpcGroup } from "./groups/lifecycle.ts";
import { AgentLookerRpcGroup } from "./groups/looker.ts";
import { AgentMetabaseRpcGroup } from "./groups/metabase.ts";
import { AgentNodeRpcGroup } from "./groups/nodes.ts";
import { AgentReportRpcGroup } from "./groups/reports.ts";
import { AgentRuntimeConfigRpcGroup } from "./groups/runtime-config.ts";

export const AgentRpcGroup = AgentLifecycleRpcGroup.merge(
  AgentRuntimeConfigRpcGroup,
  AgentNodeRpcGroup,
  AgentDatasetRpcGroup,
  AgentReportRpcGroup,
  AgentElementDocumentRpcGroup,
  AgentConnectionRpcGroup,
  AgentMetabaseRpcGroup,
  AgentLookerRpcGroup,
  AgentAmplitudeRpcGroup,
);
