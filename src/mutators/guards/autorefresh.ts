/**
 * Decides who may set up an automatic refresh. This guard checks only on the server, and always
 * passes in a client.
 */
import { Schema } from "effect";
import type { MutatorContext, MutatorTx } from "../../shared/mutator-environment.ts";
import { findById } from "../framework/statements.ts";
import { authorizationDenied, flaggedDetails } from "./refusals.ts";
import { requireReportAccess } from "./reports.ts";

const TARGET_TABLES = new Map([
  ["flow", "flows"],
  ["artifact", "artifacts"],
  ["metric", "metrics"],
  ["managed_dataset", "managed_datasets"],
]);

export async function requireAutorefreshTargetAccess(
  tx: MutatorTx,
  ctx: MutatorContext,
  { targetKind, targetId }: { readonly targetKind?: string; readonly targetId?: string },
): Promise<void> {
  if (tx.location === "client") {
    return;
  }
  if (!targetKind || !targetId) {
    throw new AutorefreshSubscriptionAccessError({
      message: "Autorefresh subscriptions require a target",
    });
  }
  if (targetKind === "report") {
    await requireReportAccess(tx, ctx, targetId, "edit");
    return;
  }
  const table = TARGET_TABLES.get(targetKind);
  if (!table) {
    throw new AutorefreshSubscriptionAccessError({
      message: `Unsupported autorefresh target: ${targetKind}`,
    });
  }
  const target = await findById<{ sourceKind: string | null }>(
    tx,
    `select ${targetKind === "managed_dataset" ? "source_kind" : "null"} as "sourceKind"
     from ${table} where id = $1 and organization_id = $2`,
    [targetId, ctx.orgId],
  );
  const deny = (message: string) =>
    new AutorefreshSubscriptionAccessError({ message, authorizationDenied: true });
  if (!target) {
    throw deny(`${targetKind} ${targetId}: insufficient access`);
  }
  if (target.sourceKind === "internal_system") {
    throw deny("Email activity dataset refresh is managed by the system scheduler.");
  }
}

export class AutorefreshSubscriptionAccessError extends Schema.TaggedError<AutorefreshSubscriptionAccessError>()(
  "AutorefreshSubscriptionAccessError",
  { message: Schema.String, authorizationDenied },
) {
  get details() {
    return flaggedDetails(this);
  }
}
