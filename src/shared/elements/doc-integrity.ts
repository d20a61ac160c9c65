/**
 * The check that every change to an element document passes on the server: the document belongs to
 * the user's organisation, may be edited by this user and holds the elements that are to change.
 */
import { Effect, Schema } from "effect";
import {
  type MutatorContext,
  authorizationDeniedDetails,
  requireServerTransaction,
} from "../mutator-environment.ts";

export class ArtifactElementDocIntegrityError extends Schema.TaggedError<ArtifactElementDocIntegrityError>()(
  "ArtifactElementDocIntegrityError",
  {
    code: Schema.Literal("DOC_NOT_FOUND", "DOC_IMMUTABLE", "ELEMENT_NOT_FOUND", "INVALID_SUBTREE"),
    docId: Schema.String,
  },
) {
  override get message(): string {
    return this.code;
  }

  /** The sync engine sends these details to the caller, together with the message. */
  get details() {
    return this.code === "DOC_IMMUTABLE"
      ? authorizationDeniedDetails(this._tag)
      : { name: this._tag };
  }
}

export const requireServerDocIntegrity = Effect.fn(
  "zero-mutators.artifactElements.requireServerDocIntegrity",
)(function* (
  { orgId, userId }: Pick<MutatorContext, "orgId" | "userId">,
  docId: string,
  elementIds: readonly string[],
) {
  const { dbTransaction } = yield* requireServerTransaction();
  const refuse = (code: ArtifactElementDocIntegrityError["code"]) =>
    new ArtifactElementDocIntegrityError({ code, docId });
  const select = (text: string, params: unknown[]) =>
    Effect.tryPromise(async () => [...(await dbTransaction.query(text, params))]);

  const [row] = yield* select(DOCUMENT_STATEMENT, [docId, orgId]).pipe(
    Effect.mapError(() => refuse("DOC_NOT_FOUND")),
  );
  if (!row) {
    return yield* refuse("DOC_NOT_FOUND");
  }
  if (isArtifactDocImmutable(row as unknown as ArtifactDocRow, userId)) {
    return yield* refuse("DOC_IMMUTABLE");
  }
  const distinctIds = [...new Set(elementIds)];
  if (distinctIds.length === 0) {
    return;
  }
  const found = yield* select(ELEMENTS_STATEMENT, [docId, orgId, distinctIds]).pipe(
    Effect.mapError(() => refuse("ELEMENT_NOT_FOUND")),
  );
  if (found.length < distinctIds.length) {
    return yield* refuse("ELEMENT_NOT_FOUND");
  }
});

/** The artifact version that holds a document, joined with its artifact and translation target. */
export interface ArtifactDocRow {
  readonly is_private: boolean | null;
  readonly private_owner_user_id: string | null;
  readonly private_runtime_kind: string | null;
  readonly artifact_is_private: boolean | null;
  readonly artifact_private_owner_user_id: string | null;
  readonly system_purpose: string | null;
  readonly translation_target_lifecycle_state: string | null;
}

/**
 * Whether the user may not edit the document. Nobody may edit documents that the product manages
 * itself. Of the private documents, users may edit only their own Looker dashboards.
 */
export function isArtifactDocImmutable(row: ArtifactDocRow, userId: string): boolean {
  const owners = [row.private_owner_user_id, row.artifact_private_owner_user_id];
  const flags = [row.is_private, row.artifact_is_private];
  const isDashboardRuntime = row.private_runtime_kind === "looker_dashboard";
  const isPrivate =
    isDashboardRuntime || flags.includes(true) || owners.some((owner) => owner !== null);
  const isOwnDashboardRuntime =
    isDashboardRuntime &&
    flags.every((flag) => flag === true) &&
    owners.every((owner) => owner === userId);
  return (
    row.system_purpose !== null ||
    ["Managed", "Allocating"].includes(row.translation_target_lifecycle_state ?? "") ||
    (isPrivate && !isOwnDashboardRuntime)
  );
}

const DOCUMENT_STATEMENT = `
select
  version.id, version.is_private, version.private_owner_user_id, version.private_runtime_kind,
  artifact.is_private as artifact_is_private,
  artifact.private_owner_user_id as artifact_private_owner_user_id,
  artifact.system_purpose,
  target.lifecycle_state as translation_target_lifecycle_state
from artifact_versions version
join artifacts artifact
  on artifact.id = version.artifact_id and artifact.organization_id = version.organization_id
left join looker_dashboard_translation_targets target
  on target.artifact_id = artifact.id and target.organization_id = artifact.organization_id
where version.element_doc_id = $1 and version.organization_id = $2
limit 1`;

/**
 * Locks the rows in the order of their ids. Otherwise two users who reorder the same elements could
 * block each other for ever.
 */
const ELEMENTS_STATEMENT = `
select id from artifact_elements
where doc_id = $1 and organization_id = $2 and id = any($3::text[])
order by id for no key update`;
