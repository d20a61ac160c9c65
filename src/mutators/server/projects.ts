/*
 * Moves an agent to a project after checking that the caller may edit the agent.
 */
import { Effect } from "effect";
import { canEditAgent } from "../../shared/permissions.ts";
import { defineMutator } from "../framework/define-mutator.ts";
import { runMutatorBody, tryServerStep } from "../framework/effectful-bodies.ts";
import { requireAccess } from "../guards/agents.ts";
import { ProjectAccessGuardError } from "../guards/projects.ts";
import { SetAgentProjectArgs, setAgentProject } from "../namespaces/projects.ts";

/**
 * `andThen` starts the second effect only if the first succeeds, so without edit access
 * `setAgentProject` is never called.
 */
export const projects = {
  setAgentProject: defineMutator(
    SetAgentProjectArgs,
    runMutatorBody("zero-mutators.projects.setAgentProject", (mutation) =>
      Effect.andThen(
        requireAccess(mutation.args.agentId, canEditAgent),
        tryServerStep("Failed to set agent project", () => setAgentProject(mutation), [
          ProjectAccessGuardError,
        ]),
      ),
    ),
  ),
};
