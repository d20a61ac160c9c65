/**
 * An HTTP request as a plugin describes it. The plugin never sees a secret's value: it refers to
 * secrets by name. The host inserts the values, sends the request and redacts the response.
 */
import { Schema } from "effect";
import { optional } from "../contract/fields.ts";

/** Maximum size of a response body. */
export const MAX_RESPONSE_BODY_BYTES = 10_485_760;

export const DcpSecretReference = Schema.TaggedStruct("DcpSecretReference", {
  name: Schema.NonEmptyString,
}).annotations({ identifier: "DcpSecretReference" });
export type DcpSecretReference = typeof DcpSecretReference.Type;

/** What a running plugin can see of an approved secret. */
export const DcpSecretMetadata = Schema.Struct({
  name: Schema.NonEmptyString,
  available: Schema.Boolean,
}).annotations({ identifier: "DcpSecretMetadata" });
export type DcpSecretMetadata = typeof DcpSecretMetadata.Type;

export const DcpSecretTemplate = Schema.Struct({
  chunks: Schema.Array(
    Schema.Union(
      Schema.TaggedStruct("Literal", { value: Schema.String }),
      Schema.TaggedStruct("Secret", {
        reference: DcpSecretReference,
        encoding: Schema.Literal("raw", "uri_component", "base64"),
      }),
    ),
  ),
}).annotations({ identifier: "DcpSecretTemplate" });
export type DcpSecretTemplate = typeof DcpSecretTemplate.Type;

const TemplateField = Schema.Struct({ name: Schema.NonEmptyString, value: DcpSecretTemplate });

export const DcpHostFetchHeader = Schema.Union(
  Schema.TaggedStruct("TemplateHeader", { name: Schema.NonEmptyString, value: DcpSecretTemplate }),
  Schema.TaggedStruct("BasicAuthorization", {
    username: DcpSecretReference,
    password: DcpSecretReference,
  }),
).annotations({ identifier: "DcpHostFetchHeader" });
export type DcpHostFetchHeader = typeof DcpHostFetchHeader.Type;

export const DcpHostFetchBody = Schema.Union(
  Schema.TaggedStruct("TextBody", {
    contentType: optional(Schema.NonEmptyString),
    value: DcpSecretTemplate,
  }),
  Schema.TaggedStruct("FormBody", { fields: Schema.Array(TemplateField) }),
  Schema.TaggedStruct("JsonObjectBody", {
    fields: Schema.Array(
      Schema.Struct({
        name: Schema.NonEmptyString,
        value: Schema.Union(
          DcpSecretTemplate,
          Schema.String,
          Schema.Number,
          Schema.Boolean,
          Schema.Null,
        ),
      }),
    ),
  }),
).annotations({ identifier: "DcpHostFetchBody" });
export type DcpHostFetchBody = typeof DcpHostFetchBody.Type;

export const DcpHostFetchRequest = Schema.Struct({
  url: Schema.NonEmptyString,
  method: optional(Schema.NonEmptyString),
  headers: optional(Schema.Array(DcpHostFetchHeader)),
  /** Appended to the URL's own query, in order. */
  query: optional(Schema.Array(TemplateField)),
  body: optional(DcpHostFetchBody),
  redirect: optional(Schema.Literal("follow", "error", "manual")),
}).annotations({ identifier: "DcpHostFetchRequest" });
export type DcpHostFetchRequest = typeof DcpHostFetchRequest.Type;

export const DcpHostFetchResponse = Schema.Struct({
  status: Schema.Int,
  statusText: Schema.String,
  /** Names and values in the order received. */
  headers: Schema.Array(Schema.Tuple(Schema.String, Schema.String)),
  bodyText: Schema.String,
  /** The URL of the last request, after all redirects. */
  url: Schema.NonEmptyString,
  redirected: Schema.Boolean,
}).annotations({ identifier: "DcpHostFetchResponse" });
export type DcpHostFetchResponse = typeof DcpHostFetchResponse.Type;

export const DcpHostFetchRejectionReason = Schema.Literal(
  "InvalidRequest",
  "UnsupportedProtocol",
  "PortDenied",
  "DnsResolutionFailed",
  "PrivateAddressDenied",
  "NetworkPermissionDenied",
  "SecretUnavailable",
  "RedirectDenied",
  "ResponseTooLarge",
  "TransportFailed",
);
export type DcpHostFetchRejectionReason = typeof DcpHostFetchRejectionReason.Type;

export class DcpHostFetchRejectedError extends Schema.TaggedError<DcpHostFetchRejectedError>()(
  "DcpHostFetchRejectedError",
  {
    reason: DcpHostFetchRejectionReason,
    message: Schema.String,
    host: optional(Schema.NonEmptyString),
    secretName: optional(Schema.NonEmptyString),
  },
) {}

/** The user has not yet approved sending this secret to this host. */
export class DcpSecretHostApprovalRequiredError extends Schema.TaggedError<DcpSecretHostApprovalRequiredError>()(
  "DcpSecretHostApprovalRequiredError",
  { secretName: Schema.NonEmptyString, host: Schema.NonEmptyString, message: Schema.String },
) {
  // Decoding also calls this constructor, with a message. That message is kept.
  // @effect-diagnostics-next-line overriddenSchemaConstructor:off
  constructor(
    fields: { secretName: string; host: string; message?: string },
    options?: Schema.MakeOptions,
  ) {
    const { secretName, host } = fields;
    const message =
      fields.message ?? `Approval is required before ${secretName} can be sent to ${host}.`;
    super({ secretName, host, message }, options);
  }
}
