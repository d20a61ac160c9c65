/**
 * Turns the parameter values that a caller supplies into the values that a node's SQL or input is
 * filled with. Callers use different keys for them: the parameter node's id, a placeholder, the
 * node's name or the parameter's label.
 */
import { isObjectRecord } from "../../base/untyped-values.ts";
import { parameterTemplateText } from "./input-templates.ts";
import {
  type NodeInput,
  type NodeSpec,
  type NodeSummaryLoader,
  isNodeInput,
  paramMappingOf,
} from "./node-spec.ts";
import { WORD_PLACEHOLDER } from "./placeholders.ts";
import type { ParameterValues } from "./sql-parameters.ts";

export type ParameterKeyForm = "param_mapping" | "node_id" | "node_name" | "spec_label";

/** Reports that a parameter's value was found under another key than the parameter node's id. */
export interface ParameterAliasHit {
  readonly keyForm: ParameterKeyForm;
  /** Which part of the program looked the value up. */
  readonly surface: string;
  readonly parameterNodeId: string | undefined;
}
export type OnParameterAliasHit = (hit: ParameterAliasHit) => void;

interface ParameterKeyRequest {
  readonly parameterNodeId?: string | undefined;
  readonly spec?: NodeSpec | undefined;
  readonly keySources: {
    readonly paramMappingKeys?: readonly string[] | undefined;
    readonly upstreamNodeName?: string | undefined;
  };
  /** `strict` accepts only the node's id as a key, `compat` all forms in `compatKeyForms`. */
  readonly mode: "strict" | "compat";
  readonly compatKeyForms?: readonly ParameterKeyForm[] | undefined;
}

export interface ParameterValueRequest extends ParameterKeyRequest {
  readonly values: ParameterValues;
  readonly surface: string;
  readonly onAliasHit?: OnParameterAliasHit | undefined;
  /** If set, a supplied null stands for the default, and no further keys are tried. */
  readonly nullishFallsBackToDefault?: boolean | undefined;
}

export type ParameterResolution =
  | {
      readonly source: "explicit";
      readonly value: unknown;
      readonly matchedKeyForm: ParameterKeyForm;
    }
  | { readonly source: "default"; readonly value: unknown }
  | { readonly source: "missing"; readonly value: undefined };

/**
 * Returns all supplied values, and adds the value of each parameter among the node's inputs. The
 * added values stand under the parameter node's id and under the placeholders that they fill.
 */
export function resolveNodeParameterValues(request: {
  readonly spec: NodeSpec;
  readonly parameterValues?: ParameterValues | undefined;
  readonly loadNodeSummary: NodeSummaryLoader;
  readonly onAliasHit?: OnParameterAliasHit | undefined;
}): Record<string, unknown> {
  const { spec, parameterValues = {} } = request;
  const resolvedParameterValues = { ...parameterValues };
  if (TAKES_PARAMETERS.has(spec.kind) && Array.isArray(spec.inputs)) {
    for (const nodeInput of spec.inputs.filter(isNodeInput)) {
      resolveInputParameterValue({
        ...request,
        nodeInput,
        resolvedParameterValues,
        // Only the supplied values: an input must not read what another input has written.
        readScope: parameterValues,
      });
    }
  }
  return resolvedParameterValues;
}

const TAKES_PARAMETERS = new Set([
  "warehouse_query",
  "local_query",
  "transform",
  "external_source",
]);

/** Adds the values that one input provides to `resolvedParameterValues`. */
export function resolveInputParameterValue(request: {
  readonly spec: NodeSpec;
  readonly nodeInput: NodeInput;
  readonly resolvedParameterValues: Record<string, unknown>;
  readonly readScope: ParameterValues;
  readonly loadNodeSummary: NodeSummaryLoader;
  readonly onAliasHit?: OnParameterAliasHit | undefined;
}): void {
  const { spec, nodeInput, resolvedParameterValues, readScope, onAliasHit } = request;
  const explicitParamMapping = paramMappingOf(nodeInput);
  if (spec.kind === "warehouse_query" && explicitParamMapping === undefined) {
    return; // the input is a table dependency
  }
  const upstream = request.loadNodeSummary(nodeInput.nodeId);
  const parameterSpec = upstream?.spec?.kind === "parameter" ? upstream.spec : undefined;
  const inputValue = resolveSharedIdentityParameterValue({
    resolvedParameterValues: readScope,
    nodeInput,
    parameterSpec,
    upstreamName: upstream?.nodeName,
    onAliasHit,
  });
  if (parameterSpec && inputValue !== undefined) {
    setValue(resolvedParameterValues, nodeInput.nodeId, inputValue);
  }
  const inferredParamMapping = inferParamMapping({
    sql: parameterTemplateText(spec),
    explicitParamMapping,
    upstreamAlias: textOf(nodeInput.alias),
    upstreamNodeName: upstream?.nodeName,
    upstreamOutputTableName: textOf(upstream?.spec?.["outputTableName"]),
    upstreamLabel: textOf(parameterSpec?.["label"]),
    isParameterNode: parameterSpec !== undefined,
  });
  applyInferredParamMapping({ resolvedParameterValues, inferredParamMapping, inputValue });
}

export function resolveSharedIdentityParameterValue(request: {
  readonly resolvedParameterValues: ParameterValues;
  readonly nodeInput: NodeInput;
  readonly parameterSpec?: NodeSpec | undefined;
  readonly upstreamName?: string | undefined;
  readonly onAliasHit?: OnParameterAliasHit | undefined;
}): unknown {
  const { nodeInput } = request;
  return resolveParameterValue({
    values: request.resolvedParameterValues,
    parameterNodeId: nodeInput.nodeId,
    spec: request.parameterSpec,
    keySources: {
      paramMappingKeys: Object.keys(paramMappingOf(nodeInput) ?? {}),
      upstreamNodeName: request.upstreamName,
    },
    mode: "compat",
    compatKeyForms: ["param_mapping", "node_id", "node_name", "spec_label"],
    surface: "shared_identity",
    onAliasHit: request.onAliasHit,
    nullishFallsBackToDefault: true,
  }).value;
}

export function resolveParameterValue(request: ParameterValueRequest): ParameterResolution {
  const { values, spec, surface, parameterNodeId } = request;
  for (const { key, keyForm } of parameterKeyCandidates(request)) {
    if (!Object.hasOwn(values, key)) {
      continue;
    }
    if (keyForm !== "node_id") {
      request.onAliasHit?.({ keyForm, surface, parameterNodeId });
    }
    const value = values[key];
    if (request.nullishFallsBackToDefault && (value === null || value === undefined)) {
      break;
    }
    const coerced = coerceSingleSelectValue(spec, value);
    return { source: "explicit", value: coerced, matchedKeyForm: keyForm };
  }
  return spec && Object.hasOwn(spec, "defaultValue")
    ? { source: "default", value: coerceSingleSelectValue(spec, spec.defaultValue) }
    : { source: "missing", value: undefined };
}

/** Returns the keys under which a parameter's value may be supplied. The first one found wins. */
export function parameterKeyCandidates(
  request: ParameterKeyRequest,
): { readonly key: string; readonly keyForm: ParameterKeyForm }[] {
  const { mode, compatKeyForms = ["node_id"], parameterNodeId, spec, keySources } = request;
  const { paramMappingKeys = [], upstreamNodeName } = keySources;
  const label = textOf(spec?.["label"]);
  const keys: Readonly<Record<ParameterKeyForm, readonly string[]>> = {
    param_mapping: paramMappingKeys,
    node_id: parameterNodeId === undefined ? [] : [parameterNodeId],
    node_name: upstreamNodeName ? [normalizeParameterKey(upstreamNodeName)] : [],
    spec_label: label === undefined ? [] : [normalizeParameterKey(label)],
  };
  const keyForms = mode === "strict" ? (["node_id"] as const) : compatKeyForms;
  return keyForms.flatMap((keyForm) => keys[keyForm].map((key) => ({ key, keyForm })));
}

/**
 * Returns the placeholders that an input fills, from the input's own mapping. A parameter without a
 * mapping fills the placeholders that have one of its names, such as its label.
 */
export function inferParamMapping(request: {
  readonly sql: string;
  readonly explicitParamMapping?: Readonly<Record<string, unknown>> | undefined;
  readonly upstreamAlias?: string | undefined;
  readonly upstreamNodeName?: string | undefined;
  readonly upstreamOutputTableName?: string | undefined;
  readonly upstreamLabel?: string | undefined;
  readonly isParameterNode: boolean;
}): Readonly<Record<string, unknown>> {
  const { explicitParamMapping = {} } = request;
  if (Object.keys(explicitParamMapping).length > 0) {
    return explicitParamMapping;
  }
  if (!request.isParameterNode) {
    return {};
  }
  const [alias, tableName, label, nodeName] = [
    request.upstreamAlias,
    request.upstreamOutputTableName,
    request.upstreamLabel,
    request.upstreamNodeName,
  ].map((name) => normalizeParameterKey(name ?? ""));
  const placeholders = new Set(sqlPlaceholderNames(request.sql));
  return Object.fromEntries(
    [alias!, tableName!, label!, stripParameterAffixes(nodeName!), nodeName!]
      .filter((name) => placeholders.has(name))
      .map((name) => [name, "value"]),
  );
}

export function applyInferredParamMapping(request: {
  readonly resolvedParameterValues: Record<string, unknown>;
  readonly inferredParamMapping: Readonly<Record<string, unknown>>;
  readonly inputValue: unknown;
}): void {
  const { resolvedParameterValues, inferredParamMapping, inputValue } = request;
  for (const [placeholder, field] of Object.entries(inferredParamMapping)) {
    if (field === "value") {
      if (inputValue !== undefined) {
        setValue(resolvedParameterValues, placeholder, inputValue);
      }
    } else if (
      typeof field === "string" &&
      isObjectRecord(inputValue) &&
      Object.hasOwn(inputValue, field)
    ) {
      setValue(resolvedParameterValues, placeholder, inputValue[field]);
    }
  }
}

/** The names of all placeholders, each once, in the order in which they appear. */
export function sqlPlaceholderNames(text: string): string[] {
  const matches = text.matchAll(WORD_PLACEHOLDER);
  return [...new Set(Array.from(matches, ([, name]) => name!))];
}

export function normalizeParameterKey(text: string): string {
  return text.toLowerCase().replace(/\s+/g, "_");
}

export function stripParameterAffixes(text: string): string {
  return text.replace(/_(?:parameter|param|filter)$/, "").replace(/^(?:parameter|param)_/, "");
}

const DEFAULT_MAX_ALIAS_HITS = 500;
let processLogger: OnParameterAliasHit | undefined;

/**
 * Warns once for each parameter and key form, at most `maxEntries` times. Callers without options
 * share one logger.
 */
export function parameterAliasHitLogger(options?: {
  readonly maxEntries: number;
}): OnParameterAliasHit {
  return options
    ? createAliasHitLogger(options.maxEntries)
    : (processLogger ??= createAliasHitLogger(DEFAULT_MAX_ALIAS_HITS));
}

function createAliasHitLogger(maxEntries: number): OnParameterAliasHit {
  const seen = new Set<string>();
  return ({ keyForm, surface, parameterNodeId }) => {
    const key = `${parameterNodeId ?? "?"}:${keyForm}`;
    if (seen.has(key) || seen.size >= maxEntries) {
      return;
    }
    seen.add(key);
    try {
      console.warn("parameter.alias_hit", { keyForm, surface, parameterNodeId });
    } catch {
      // A log that cannot be written must not keep a node from running.
    }
  };
}

/** The value of a single-choice select may be supplied as a list with one element. */
function coerceSingleSelectValue(spec: NodeSpec | undefined, value: unknown): unknown {
  const isSingleSelect = spec?.["parameterType"] === "select" && spec["multiple"] !== true;
  return isSingleSelect && Array.isArray(value) && value.length === 1 ? value[0] : value;
}

/**
 * Defines the property, because assigning to `__proto__`, a valid name, would set the prototype.
 */
function setValue(record: Record<string, unknown>, key: string, value: unknown): void {
  Object.defineProperty(record, key, {
    value,
    enumerable: true,
    configurable: true,
    writable: true,
  });
}

function textOf(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}
