/**
 * The interface of the first-party connectors. Their operations are Effects without requirements.
 * Any error in them, even a thrown one, reaches the host as a `DcpSourceError`.
 */
import { Effect } from "effect";
import type { DcpExecutionResult } from "../../contract/execution.ts";
import type { FreeRecord } from "../../contract/fields.ts";
import type { DcpFingerprint } from "../../contract/fingerprint.ts";
import type { DcpTabularSchema } from "../../contract/source-definition.ts";
import type { DcpConnector, DcpConnectorContext, DcpExecuteOptions } from "../../kit/connector.ts";
import type { DcpHostCapabilities } from "../../kit/host-capabilities.ts";
import type { DcpLookupOption } from "../../kit/input-form.ts";
import type { DcpSecretResolver } from "../../kit/secret-resolver.ts";
import {
  type DcpSourceError,
  type DcpSourcePhase,
  dcpSourceErrorFor,
} from "../../kit/source-error.ts";

/**
 * Picks only part of the host's context. Secrets and capabilities may be missing, wholly or in
 * part, so a connector has to check for each one before using it.
 */
export interface FirstPartyContext extends Pick<
  DcpConnectorContext,
  "orgId" | "now" | "sourceKey" | "options"
> {
  readonly secrets?: Partial<Pick<DcpSecretResolver, "get">> | undefined;
  readonly capabilities?: Partial<DcpHostCapabilities> | undefined;
}

/**
 * Narrows the host's interface: every operation here returns an Effect that fails only with
 * `DcpSourceError`. `firstPartyConnector` produces such an object from plain steps.
 */
export interface FirstPartyConnector<Input = any> extends DcpConnector<Input> {
  normalizeInput(input: unknown, context: FirstPartyContext): Outcome<Input>;
  /**
   * Accepts a context to fit the interface, but the definition's `render` receives only the input.
   */
  render(input: Input, context?: FirstPartyContext): Outcome<string>;
  fingerprint(input: Input, context: FirstPartyContext): Outcome<DcpFingerprint>;
  execute(
    input: Input,
    context: FirstPartyContext,
    options?: DcpExecuteOptions,
  ): Outcome<DcpExecutionResult>;
  inferSchema?(input: Input, context: FirstPartyContext): Outcome<DcpTabularSchema>;
  browseOptions?(lookup: Lookup, context: FirstPartyContext): Outcome<readonly DcpLookupOption[]>;
}

/** One step of an operation. It can fail with any error, since the host's capabilities can. */
export type Step<Value> = Effect.Effect<Value, unknown>;

/** The class of a connector's own error. */
export type ConnectorErrorClass = new (fields: {
  readonly message: string;
  readonly cause?: unknown;
}) => ConnectorFailure;
/**
 * Describes the shape alone, so any class made with `Data.TaggedError` and a message fits without
 * a common base class.
 */
export type ConnectorFailure = { readonly _tag: string; readonly message: string };

/**
 * The requirements parameter is left at its default, `never`, so the host can run an outcome
 * without providing services.
 */
type Outcome<Value> = Effect.Effect<Value, DcpSourceError>;
type Lookup = { readonly field: string; readonly query: string };

/**
 * What a connector author writes. The operations mirror `FirstPartyConnector` but may fail with
 * anything, and `render` is an ordinary synchronous function.
 */
interface ConnectorDefinition<Input> extends Pick<
  DcpConnector,
  "manifest" | "inputSchemas" | "formatHttpError"
> {
  /** The phase named in errors of `fingerprint`. The default is "fingerprint". */
  readonly fingerprintPhase?: DcpSourcePhase;
  /**
   * `this: void` on the operations matters because `firstPartyConnector` takes them off the
   * definition and calls them on their own. An implementation that relied on `this` would break.
   */
  normalizeInput(this: void, input: unknown, context: FirstPartyContext): Step<Input>;
  render(this: void, input: Input): string;
  fingerprint(this: void, input: Input, context: FirstPartyContext): Step<DcpFingerprint>;
  execute(
    this: void,
    input: Input,
    context: FirstPartyContext,
    options?: DcpExecuteOptions,
  ): Step<DcpExecutionResult>;
  inferSchema?(this: void, input: Input, context: FirstPartyContext): Step<DcpTabularSchema>;
  browseOptions?(
    this: void,
    lookup: Lookup,
    context: FirstPartyContext,
  ): Step<readonly DcpLookupOption[]>;
}

/**
 * Wraps each operation of the definition so that its failures name the phase and the connector.
 * `manifest`, `inputSchemas` and `formatHttpError` pass through unchanged.
 */
export function firstPartyConnector<Input>(
  definition: ConnectorDefinition<Input>,
): FirstPartyConnector<Input> {
  const { manifest, inputSchemas, formatHttpError, inferSchema, browseOptions } = definition;
  // Returns a function with the same arguments as `operation`. Because of `Effect.suspend`, the
  // operation is called only when the Effect runs, and again on each run. An exception thrown
  // before it returns an Effect thus becomes a defect, which is converted like any other error.
  // Interruption is neither an error nor a defect and passes through.
  const inPhase =
    <Args extends unknown[], Value>(
      phase: DcpSourcePhase,
      operation: (...args: Args) => Step<Value>,
    ) =>
    (...args: Args): Outcome<Value> => {
      const sourceError = dcpSourceErrorFor(phase, manifest.connectorId);
      // Catch defects last, because formatting an error that contains a deeply nested value can
      // throw.
      return Effect.suspend(() => operation(...args)).pipe(
        Effect.mapError(sourceError),
        Effect.catchAllDefect((defect) => sourceError(defect)),
      );
    };
  // Optional members are spread in only if the definition has them, so they are absent rather than
  // undefined and the host can test for their presence. Errors of `render` are reported under the
  // phase "normalize".
  return {
    ...(formatHttpError && { formatHttpError }),
    manifest,
    inputSchemas,
    normalizeInput: inPhase("normalize", definition.normalizeInput),
    render: inPhase("normalize", (input: Input) => Effect.succeed(definition.render(input))),
    fingerprint: inPhase(definition.fingerprintPhase ?? "fingerprint", definition.fingerprint),
    ...(inferSchema && { inferSchema: inPhase("inferSchema", inferSchema) }),
    ...(browseOptions && { browseOptions: inPhase("browseOptions", browseOptions) }),
    execute: inPhase("execute", definition.execute),
  };
}

/**
 * `rows` must already be final, with any row cap applied, because the row count is taken from them
 * here.
 */
export function tableResult(
  rows: readonly FreeRecord[],
  schema: DcpTabularSchema,
  fingerprint: DcpFingerprint,
  diagnostics?: FreeRecord,
): DcpExecutionResult {
  // The schema appears both in the metadata and at the top level as the same object. `diagnostics`
  // is left out entirely when there are none.
  const metadata = { rowCount: rows.length, schema, ...(diagnostics && { diagnostics }) };
  return { rows, schema, fingerprint, metadata };
}
