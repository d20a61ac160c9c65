/**
 * Finds the target that a subscription refreshes. Arguments and stored rows name the target by kind
 * and id, or in the older form by one of three columns. If they use both forms, the two must agree.
 */
import { Schema } from "effect";
import { AutorefreshSubscriptionAccessError } from "../guards/autorefresh.ts";

/**
 * "metric" and "managed_dataset" have no column in the older form, so they can be named by kind
 * and id alone.
 */
export const TargetKind = Schema.Literal("report", "flow", "artifact", "metric", "managed_dataset");

export interface AutorefreshTarget {
  readonly targetKind: typeof TargetKind.Type;
  readonly targetId: string;
}

/** An empty text counts as absent. */
type Given = string | null | undefined;
interface LegacyColumns {
  readonly reportId?: Given;
  readonly flowId?: Given;
  readonly artifactId?: Given;
}
/**
 * Arguments narrow `Kind` to the literals. A stored row keeps plain text, which has to be tested
 * against `TargetKind` before use.
 */
export interface TargetColumns<Kind = Given> extends LegacyColumns {
  readonly targetKind?: Kind | undefined;
  readonly targetId?: Given;
}

/**
 * Each entry plus "Id" must be a key of `LegacyColumns`, as `legacyAutorefreshTarget` builds the
 * column name that way.
 */
const LEGACY_KINDS = ["report", "flow", "artifact"] as const;

/** Returns an empty object if the arguments name no target. */
export function resolveAutorefreshTargetArgs(
  args: TargetColumns<typeof TargetKind.Type>,
): Partial<AutorefreshTarget> {
  const { targetKind, targetId } = args;
  // Runs before the newer form is looked at, so two filled legacy columns are refused even if kind
  // and id are given.
  const legacy = legacyAutorefreshTarget(args);
  if (!targetKind && !targetId) {
    return legacy ?? {};
  }
  if (!targetKind || !targetId) {
    throw new AutorefreshTargetResolutionError({
      message: "Autorefresh targetKind and targetId must be provided together",
    });
  }
  // Kind "flow" with id "f" passes along with `flowId` "f", but fails along with `reportId` "r".
  if (contradicts(legacy, args)) {
    throw new AutorefreshTargetResolutionError({
      message: "Autorefresh target identity does not match legacy target columns",
    });
  }
  return { targetKind, targetId };
}

/**
 * Follows the same steps as for arguments, but a row without a target is an error here, and the
 * kind is validated at run time.
 */
export function resolvePersistedAutorefreshTarget(row: TargetColumns): AutorefreshTarget {
  const { targetKind, targetId } = row;
  const legacy = legacyAutorefreshTarget(row);
  const broken = (problem: string) =>
    new AutorefreshSubscriptionAccessError({ message: `Autorefresh subscription ${problem}` });
  if (!targetKind && !targetId) {
    if (!legacy) {
      throw broken("has no persisted target");
    }
    return legacy;
  }
  if (!Schema.is(TargetKind)(targetKind) || !targetId) {
    throw broken("has an invalid persisted target");
  }
  if (contradicts(legacy, row)) {
    throw broken("target columns do not match");
  }
  return { targetKind, targetId };
}

/**
 * Returns undefined if the three columns are all absent or empty, and throws if more than one is
 * filled.
 */
export function legacyAutorefreshTarget(columns: LegacyColumns): AutorefreshTarget | undefined {
  const targets = LEGACY_KINDS.flatMap((targetKind) => {
    const targetId = columns[`${targetKind}Id`];
    return targetId ? [{ targetKind, targetId }] : [];
  });
  if (targets.length > 1) {
    throw new AutorefreshTargetResolutionError({
      message: "Autorefresh subscriptions require exactly one target",
    });
  }
  return targets[0];
}

/**
 * The reverse of `legacyAutorefreshTarget`: flow "f" gives `flowId` "f" and null in the other two.
 * A metric, or an empty object, gives null in all three.
 */
export function legacyTargetColumns({ targetKind, targetId }: Partial<AutorefreshTarget>) {
  const idIf = (kind: string) => (targetKind === kind ? targetId : null);
  return { reportId: idIf("report"), flowId: idIf("flow"), artifactId: idIf("artifact") };
}

/**
 * Without a legacy target there is nothing to contradict. A legacy target next to kind "metric"
 * contradicts it whatever the id, since the kinds differ.
 */
function contradicts(
  legacy: AutorefreshTarget | undefined,
  { targetKind, targetId }: TargetColumns,
) {
  return legacy !== undefined && (legacy.targetKind !== targetKind || legacy.targetId !== targetId);
}

export class AutorefreshTargetResolutionError extends Schema.TaggedError<AutorefreshTargetResolutionError>()(
  "AutorefreshTargetResolutionError",
  { message: Schema.String },
) {}
