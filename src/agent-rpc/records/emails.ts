/**
 * E-mails that an agent drafts. No e-mail is sent without a user's approval. A batch is uploaded in
 * chunks before its approval is requested.
 */
import { Schema } from "effect";
import { boundedText, mapOf, NonEmptyText, nullable, optional } from "./fields.ts";

/** The cloud's answer when an agent asks whether to draft the e-mail to its automation's owner. */
export const AutomationOwnerEmailDraftClaim = Schema.Union(
  Schema.Struct({ status: Schema.Literal("skip") }),
  Schema.Struct({ status: Schema.Literal("waiting") }),
  Schema.Struct({ status: Schema.Literal("settled") }),
  Schema.Struct({
    status: Schema.Literal("draft"),
    automationName: Schema.String,
    model: Schema.String,
    proxyToken: optional(Schema.String),
  }),
);
export type AutomationOwnerEmailDraftClaim = typeof AutomationOwnerEmailDraftClaim.Type;

export const OrgEmailDraft = Schema.Struct({
  subject: boundedText(1, 105).pipe(Schema.pattern(/^[^\r\n]*$/)),
  htmlBody: boundedText(1, 60_000),
});
export type OrgEmailDraft = typeof OrgEmailDraft.Type;

export const RegisteredEmailTemplate = Schema.Struct({
  packageVersion: Schema.Literal(1),
  key: Schema.String.pipe(Schema.pattern(/^[a-z][a-z0-9_-]*$/)),
  version: NonEmptyText,
  displayName: NonEmptyText,
  rendererVersion: Schema.Literal("registered-email-v1"),
  fields: Schema.Record({
    key: Schema.String.pipe(Schema.pattern(/^[A-Za-z][A-Za-z0-9_]*$/)),
    value: Schema.Struct({
      type: Schema.Literal("text", "url"),
      fallback: optional(Schema.String),
    }),
  }),
});
export type RegisteredEmailTemplate = typeof RegisteredEmailTemplate.Type;

/** The values of a template's fields for one recipient. */
export const EmailTemplateValues = mapOf(Schema.String);
export type EmailTemplateValues = typeof EmailTemplateValues.Type;

export const EmailApprovalRequest = Schema.Struct({
  status: Schema.Literal("approval_required"),
  requestId: Schema.String,
  workItemId: Schema.String,
  tasksUrl: Schema.String,
  alreadyCreated: Schema.Boolean,
});
export type EmailApprovalRequest = typeof EmailApprovalRequest.Type;

const INTEGRATION_FAULTS = [
  "integration_missing",
  "integration_missing_default",
  "integration_not_validated",
  "integration_disabled",
  "integration_ambiguous",
  "credentials_missing",
] as const;

const capability = <Fault extends string>(...furtherFaults: readonly Fault[]) =>
  Schema.Union(
    Schema.Struct({ allowed: Schema.Literal(true), reason: Schema.Literal("allowed") }),
    Schema.Struct({
      allowed: Schema.Literal(false),
      reason: Schema.Literal(...INTEGRATION_FAULTS, ...furtherFaults),
    }),
  );

/** Whether the organisation can ask for approvals and send e-mail, and from which sender. */
export const EmailSendCapability = Schema.Struct({
  configuredIntegrationReadiness: capability(),
  approvalRequestCapability: capability("rollout_disabled"),
  providerSendCapability: capability("provider_send_rollout_disabled", "mailgun_delivery_deferred"),
  senderSnapshot: nullable(
    Schema.Struct({
      senderProvider: Schema.Literal("resend", "mailgun"),
      senderFromAddress: Schema.String,
    }),
  ),
});
export type EmailSendCapability = typeof EmailSendCapability.Type;
