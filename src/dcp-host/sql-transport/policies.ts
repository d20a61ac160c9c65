/**
 * Decides to which endpoint a plugin's SQL request may go. The policies come from the host, never
 * from a plugin.
 */
import { Schema } from "effect";
import { isObjectRecord } from "../../base/untyped-values.ts";
import {
  DcpLocalSqlPayloadError,
  type DcpLocalSqlTransportPolicy,
  DcpLocalSqlTransportRequest,
  DcpLocalTransportPolicyError,
  DcpLocalTransportUnavailableError,
} from "../../dcp/contract/local-sql-transport.ts";

export function decodeDcpLocalSqlRequest(value: unknown): DcpLocalSqlTransportRequest {
  try {
    return Schema.decodeUnknownSync(DcpLocalSqlTransportRequest)(value);
  } catch (cause) {
    const policyId = isObjectRecord(value) ? value["policyId"] : undefined;
    throw new DcpLocalSqlPayloadError({
      reason: "MalformedRequest",
      message: "Local SQL transport request did not match the host contract.",
      policyId: typeof policyId === "string" ? policyId : "unknown",
      cause,
    });
  }
}

export function assertDcpLocalSqlRequestIdentity(
  request: DcpLocalSqlTransportRequest,
  pluginId: string,
  sourceKey: string,
): void {
  if (request.pluginId !== pluginId) {
    refuse(
      request,
      "PluginNotApproved",
      `Local SQL requests cannot act as plugin ${request.pluginId}.`,
    );
  }
  if (request.sourceKey !== sourceKey) {
    refuse(
      request,
      "SourceNotApproved",
      `Local SQL requests cannot act as source ${request.sourceKey}.`,
    );
  }
}

/** Reports a policy as missing to plugins that it does not list, so that they cannot detect it. */
export function resolveDcpLocalSqlPolicy(
  request: DcpLocalSqlTransportRequest,
  policies: readonly DcpLocalSqlTransportPolicy[],
): DcpLocalSqlTransportPolicy {
  const { policyId, pluginId, sourceKey, engine, operation } = request;
  const policy = policies.find(
    (candidate) => candidate.policyId === policyId && candidate.allowedPluginIds.includes(pluginId),
  );
  if (policy === undefined) {
    const message = `No host-owned local SQL transport policy is installed for ${policyId}.`;
    throw new DcpLocalTransportUnavailableError({ reason: "PolicyNotFound", message, policyId });
  }
  if (policy.engine !== engine) {
    refuse(
      policy,
      "EngineMismatch",
      `Local SQL policy ${policyId} is approved for ${policy.engine}, not ${engine}.`,
    );
  }
  if (!policy.allowedSourceKeys.includes(sourceKey)) {
    refuse(
      policy,
      "SourceNotApproved",
      `Source ${sourceKey} is not approved by local SQL policy ${policyId}.`,
    );
  }
  if (!policy.features.includes(operation)) {
    const message = `Local SQL policy ${policyId} does not support ${operation}.`;
    throw new DcpLocalTransportUnavailableError({
      reason: "FeatureUnsupported",
      message,
      policyId,
    });
  }
  return policy;
}

export function checkDcpLocalSqlEndpoint(policy: DcpLocalSqlTransportPolicy): URL {
  const invalid = (why: string) =>
    refuse(policy, "EndpointInvalid", `Local SQL policy ${policy.policyId} ${why}.`);
  const url = URL.parse(policy.endpoint) ?? invalid("has an invalid endpoint");
  if (url.protocol !== "http:" && url.protocol !== "https:")
    invalid("must use brokered HTTP or HTTPS");
  if (url.username || url.password) invalid("cannot embed credentials in its endpoint");
  return url;
}

function refuse(
  { policyId }: { readonly policyId: string },
  reason: DcpLocalTransportPolicyError["reason"],
  message: string,
): never {
  throw new DcpLocalTransportPolicyError({ reason, message, policyId });
}
