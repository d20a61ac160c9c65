/**
 * Sends the HTTP requests of running plugins, in the main process. Plugins never see the values of
 * their secrets: the broker inserts them into requests, and redacts them in everything that it
 * returns.
 */
import { setMaxListeners } from "node:events";
import {
  createSecretRedactor,
  findSecretReferencesInUrl,
  type SecretRedactor,
} from "../../dcp/host-fetch/redaction.ts";
import {
  MAX_HOPS,
  resolveHostFetchRedirect,
  rewriteRequestForRedirect,
} from "../../dcp/host-fetch/redirects.ts";
import {
  collectSecretReferences,
  createHostFetchRejection,
  mergeSecretReferences,
  parseHostFetchUrl,
} from "../../dcp/host-fetch/render.ts";
import {
  DcpHostFetchRejectedError,
  type DcpHostFetchRequest,
  type DcpHostFetchResponse,
  DcpSecretHostApprovalRequiredError,
} from "../../dcp/host-fetch/requests.ts";
import {
  type ConsentCheck,
  createConsentCheck,
  type DecisionKey,
} from "../permissions/consent-check.ts";
import type { DcpEgressBridgeError, PermissionDecision } from "../protocol.ts";
import {
  type DcpEgressExecution,
  executeHostFetchHop,
  type Hop,
  type HopDependencies,
} from "./hop.ts";

/** Shorter secrets are not searched for in host and header names, since "api" would match often. */
const MIN_SEARCHED_LENGTH = 8;

export interface DcpHostEgressDependencies extends Omit<HopDependencies, "refuseWithoutConsent"> {
  readonly decisions: {
    find(key: DecisionKey): PermissionDecision | undefined;
    recordDecisionIfUnchanged(decision: PermissionDecision, snapshot: undefined): unknown;
  };
  readonly recordAudit: (event: { readonly eventType: string } & Record<string, unknown>) => void;
}

export interface DcpHostEgress {
  /** Returns the function that ends the registration and aborts the execution's requests. */
  register(execution: DcpEgressExecution): () => void;
  execute(call: {
    executionId: string;
    request: DcpHostFetchRequest;
  }): Promise<DcpHostFetchResponse>;
  /** Redacts every secret that the execution has used so far. */
  redactExecutionValue(executionId: string, value: unknown): unknown;
}

interface Registration {
  readonly execution: DcpEgressExecution;
  readonly signal: AbortSignal;
  readonly refuseWithoutConsent: ConsentCheck;
  readonly secretValues: Set<string>;
  /** Created on first use, for the current `secretValues`. Reset when a value is added. */
  redactor?: SecretRedactor | undefined;
}

export function createDcpHostEgress(dependencies: DcpHostEgressDependencies): DcpHostEgress {
  const registrations = new Map<string, Registration>();
  const { decisions } = dependencies;
  return {
    register(execution) {
      const { executionId } = execution;
      if (registrations.has(executionId)) {
        throw createHostFetchRejection("InvalidRequest", "Duplicate DCP execution identifier.");
      }
      const end = new AbortController();
      setMaxListeners(0, end.signal);
      registrations.set(executionId, {
        execution,
        signal: end.signal,
        refuseWithoutConsent: createConsentCheck({
          find: (key) => decisions.find(key),
          store: (refusal) => void decisions.recordDecisionIfUnchanged(refusal, undefined),
        }),
        secretValues: new Set(),
      });
      return () => {
        registrations.delete(executionId);
        end.abort();
      };
    },

    async execute({ executionId, request }) {
      const registration = registrations.get(executionId);
      if (registration === undefined) {
        throw createHostFetchRejection("InvalidRequest", "The DCP egress execution is not active.");
      }
      const { pluginId, pluginVersion } = registration.execution;
      const secretNames = collectSecretReferences(request).map(({ name }) => name);
      const audit = (eventType: string, details: object) =>
        dependencies.recordAudit({ eventType, pluginId, pluginVersion, secretNames, ...details });
      try {
        const { response, destinationHost } = await executeHostFetch(
          registration,
          request,
          dependencies,
        );
        audit("secret_egress_completed", { destinationHost, status: response.status });
        return response;
      } catch (error) {
        const failure = failureForPlugin(error);
        const where = failure.host === undefined ? {} : { destinationHost: failure.host };
        if (failure._tag === "DcpHostFetchRejectedError") {
          audit("secret_egress_denied", { ...where, reason: failure.reason });
        } else {
          audit("secret_host_approval_required", { ...where, reason: "ApprovalRequired" });
        }
        throw failure;
      }
    },

    redactExecutionValue(executionId, value) {
      const registration = registrations.get(executionId);
      return registration === undefined ? value : redact(registration, value);
    },
  };
}

/** Hides unexpected errors from the plugin, since their text could contain secrets. */
export function failureForPlugin(error: unknown): typeof DcpEgressBridgeError.Type {
  return error instanceof DcpHostFetchRejectedError ||
    error instanceof DcpSecretHostApprovalRequiredError
    ? error
    : createHostFetchRejection("TransportFailed", "The host egress request failed safely.");
}

async function executeHostFetch(
  registration: Registration,
  request: DcpHostFetchRequest,
  dependencies: DcpHostEgressDependencies,
) {
  const { execution, signal, refuseWithoutConsent, secretValues } = registration;
  const resolveSecret = (pluginId: string, name: string) => {
    const value = dependencies.resolveSecret(pluginId, name);
    const login = loginOfUserName(request, name);
    // Redacting a short user name would damage the data: "anna" is also a part of "Susanna". So it
    // is redacted only together with its password. A long one can be an API key.
    const secret =
      login && value && value.length < MIN_SEARCHED_LENGTH
        ? `${value}:${dependencies.resolveSecret(pluginId, login.password.name)}`
        : value;
    if (secret && !secretValues.has(secret)) {
      secretValues.add(secret);
      registration.redactor = undefined;
    }
    return value;
  };
  let hop: Hop = {
    request,
    url: parseHostFetchUrl(request.url),
    redirected: false,
    urlSecrets: [],
    signal,
  };
  for (let count = 0; count < MAX_HOPS; count++) {
    const { references, values, response } = await executeHostFetchHop(execution, hop, {
      ...dependencies,
      refuseWithoutConsent,
      resolveSecret,
    });
    const url = resolveHostFetchRedirect(response, hop.request);
    if (url === undefined) {
      return {
        response: redactHostFetchResponse(registration, response),
        destinationHost: hop.url.hostname,
      };
    }
    // A secret in a host name would reach DNS servers, the audit log and stored decisions.
    if (url.hostname !== hop.url.hostname && holdsSecret(registration, url.hostname)) {
      throw createHostFetchRejection(
        "RedirectDenied",
        "The redirect names a host that contains a secret.",
      );
    }
    hop = {
      request: rewriteRequestForRedirect(hop.request, response.status),
      url,
      redirected: true,
      urlSecrets: mergeSecretReferences(
        hop.urlSecrets,
        findSecretReferencesInUrl(url, references, values),
      ),
      signal,
    };
  }
  throw createHostFetchRejection(
    "RedirectDenied",
    `Maximum redirect count of ${MAX_HOPS} exceeded.`,
  );
}

/**
 * Returns the basic authorization whose user name is this secret. Returns undefined if the request
 * also uses the secret elsewhere, for example as the password.
 */
function loginOfUserName(request: DcpHostFetchRequest, secretName: string) {
  const { headers = [] } = request;
  const login = headers
    .filter((header) => header._tag === "BasicAuthorization")
    .find(({ username }) => username.name === secretName);
  if (login === undefined) return undefined;
  const withoutUserName = { ...login, username: login.password };
  const elsewhere = collectSecretReferences({
    ...request,
    headers: headers.map((header) => (header === login ? withoutUserName : header)),
  });
  return elsewhere.some(({ name }) => name === secretName) ? undefined : login;
}

/** Host and header names arrive in lower case, where the redactor would not find a secret. */
function holdsSecret({ secretValues }: Registration, name: string): boolean {
  return [...secretValues].some(
    (value) => value.length >= MIN_SEARCHED_LENGTH && name.includes(value.toLowerCase()),
  );
}

/** Also redacts the secrets of earlier requests, which the server can send back later. */
function redactHostFetchResponse(
  registration: Registration,
  response: DcpHostFetchResponse,
): DcpHostFetchResponse {
  const { statusText, headers, bodyText, url } = response;
  return {
    ...response,
    statusText: redact(registration, statusText),
    headers: redact(
      registration,
      headers.filter(([name]) => !holdsSecret(registration, name)),
    ),
    bodyText: redact(registration, bodyText),
    url: redact(registration, url),
  };
}

function redact<Value>(registration: Registration, value: Value): Value {
  if (registration.secretValues.size === 0) return value;
  registration.redactor ??= createSecretRedactor([...registration.secretValues]);
  return registration.redactor.redactDeep(value) as Value;
}
