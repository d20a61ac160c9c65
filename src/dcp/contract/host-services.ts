/** Services that a host can offer: resolving secrets, checking permissions, and an audit log. */
import { Context, Data, type Effect } from "effect";
import type { DcpAuditEvent } from "./audit-event.ts";
import type { DcpPermissionCheckRequest, DcpPermissionCheckResult } from "./permissions.ts";
import type { DcpSecretResolutionRequest, DcpSecretResolutionResult } from "./secret-bindings.ts";

interface Failure {
  readonly message: string;
  readonly cause?: unknown;
}

export class DcpSecretResolutionError extends Data.TaggedError(
  "DcpSecretResolutionError",
)<Failure> {}

export class DcpPermissionCheckError extends Data.TaggedError("DcpPermissionCheckError")<Failure> {}

export class DcpAuditError extends Data.TaggedError("DcpAuditError")<Failure> {}

export class DcpSecretResolverService extends Context.Tag("halvex/DcpSecretResolverService")<
  DcpSecretResolverService,
  {
    readonly resolve: (
      request: DcpSecretResolutionRequest,
    ) => Effect.Effect<DcpSecretResolutionResult, DcpSecretResolutionError>;
  }
>() {}

export class DcpPermissionEnforcementService extends Context.Tag(
  "halvex/DcpPermissionEnforcementService",
)<
  DcpPermissionEnforcementService,
  {
    readonly check: (
      request: DcpPermissionCheckRequest,
    ) => Effect.Effect<DcpPermissionCheckResult, DcpPermissionCheckError>;
  }
>() {}

export class DcpAuditLogService extends Context.Tag("halvex/DcpAuditLogService")<
  DcpAuditLogService,
  { readonly append: (event: DcpAuditEvent) => Effect.Effect<void, DcpAuditError> }
>() {}
