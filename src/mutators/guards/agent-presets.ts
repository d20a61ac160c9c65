/**
 * Guards that decide who may change a preset, and who may start a chat from it. They check only on
 * the server, and always pass in a client.
 */
import { Schema } from "effect";
import type { MutatorContext, MutatorTx } from "../../shared/mutator-environment.ts";
import { findById } from "../framework/statements.ts";
import { authorizationDenied, flaggedDetails } from "./refusals.ts";

/** Only custom presets can be changed: by their creator, and by administrators. */
export async function requireAgentPresetAccess(
  tx: MutatorTx,
  ctx: MutatorContext,
  presetId: string,
): Promise<void> {
  if (tx.location === "client") {
    return;
  }
  const preset = await findById<{
    createdBy: string | null;
    orgId: string;
    category: string | null;
  }>(
    tx,
    `select created_by as "createdBy", organization_id as "orgId", category
     from agent_presets where id = $1`,
    [presetId],
  );
  if (!preset) {
    throw new AgentPresetAccessGuardError({
      message: `Agent preset ${presetId} not found`,
      presetId,
      authorizationDenied: true,
    });
  }
  if (preset.orgId !== ctx.orgId) {
    throw new AgentPresetAccessGuardError({
      message: `Agent preset ${presetId}: cross-organization access`,
      presetId,
    });
  }
  const hasAuthority =
    preset.createdBy === ctx.userId || ctx.permissions.includes("org:admin:manage");
  if (!hasAuthority || preset.category !== "custom") {
    throw insufficientAccess(presetId);
  }
}

/** Passes if no preset is given. */
export async function requirePresetInOrg(
  tx: MutatorTx,
  ctx: MutatorContext,
  presetId: string | undefined,
): Promise<void> {
  if (tx.location === "client" || presetId === undefined) {
    return;
  }
  if (
    !(await findById(tx, "select 1 from agent_presets where id = $1 and organization_id = $2", [
      presetId,
      ctx.orgId,
    ]))
  ) {
    throw insufficientAccess(presetId);
  }
}

function insufficientAccess(presetId: string) {
  return new AgentPresetAccessGuardError({
    message: `Agent preset ${presetId}: insufficient access`,
    presetId,
    authorizationDenied: true,
  });
}

export class AgentPresetAccessGuardError extends Schema.TaggedError<AgentPresetAccessGuardError>()(
  "AgentPresetAccessGuardError",
  { message: Schema.String, presetId: Schema.String, authorizationDenied },
) {
  get details() {
    return flaggedDetails(this);
  }
}
