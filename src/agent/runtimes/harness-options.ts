/** Builds the options with which a runtime starts Pi, when a session is opened. */
import { delimiter, join } from "node:path";
import { agentApplication } from "../application.ts";
import type { PiHarnessSpawnOptions } from "../pi/harness-contract.ts";
import { selectHarnessLayer } from "../pi/harness.ts";
import { resolvePiRuntimePaths } from "../pi/launch.ts";
import type { LocalAgentContext } from "../records.ts";
import {
  buildAgentRuntimeEnv,
  COMMAND_VARIABLES,
  pathBeginningWith,
} from "../work-dir/agent-env.ts";
import { duckdbBinaryEnv } from "../work-dir/database-file.ts";
import type { PermissionRule } from "../work-dir/permission-rules.ts";
import { skillsTargetOf } from "../work-dir/skills.ts";
import { harnessSwitches } from "./keys.ts";

export interface HarnessLaunch {
  readonly runtimeWorkDir: string;
  /** The turn's repository folder, or else the work directory. */
  readonly cwd: string;
  readonly permission: readonly PermissionRule[];
  readonly context: LocalAgentContext;
  readonly halvexBinDir: string;
  readonly triggerContextEnv: Readonly<Record<string, string>>;
}

export function makeHarnessLayer(launch: HarnessLaunch) {
  return selectHarnessLayer({ ...harnessSwitches(), spawn: harnessSpawnOptions(launch) }).layer;
}

function harnessSpawnOptions(launch: HarnessLaunch): PiHarnessSpawnOptions {
  const { cwd, runtimeWorkDir, permission } = launch;
  const { isPackaged, resources, scriptRuntime } = agentApplication();
  return {
    cwd,
    runtimeWorkDir,
    skillPaths: [skillsTargetOf(runtimeWorkDir)],
    fsRules: permission,
    env: harnessEnv(launch),
    ...(isPackaged && {
      runtime: resolvePiRuntimePaths({ resourcesPath: resources, scriptRuntime }),
    }),
  };
}

/**
 * The loopback server's address and token reach the agent's tool only through the environment file.
 */
const harnessEnv = ({ context, triggerContextEnv, cwd, halvexBinDir }: HarnessLaunch) => ({
  ...duckdbBinaryEnv(),
  ...COMMAND_VARIABLES,
  ...buildAgentRuntimeEnv(context, triggerContextEnv, cwd),
  // Pi and its sandbox need `rg`, which a packaged application brings for machines without one.
  PATH: [pathBeginningWith(halvexBinDir), join(agentApplication().resources, "bin")].join(
    delimiter,
  ),
});
