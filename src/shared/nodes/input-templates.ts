/**
 * Fills the `{{name}}` templates in the input of an external source. A text that is nothing but one
 * template becomes the value itself, so numbers and lists keep their type.
 */
import { Either, Schema } from "effect";
import { isObjectRecord, isPlainRecord } from "../../base/untyped-values.ts";
import type { NodeSpec } from "./node-spec.ts";
import { TEMPLATE } from "./placeholders.ts";
import type { ParameterValues } from "./sql-parameters.ts";

export class ExternalSourceParameterError extends Schema.TaggedError<ExternalSourceParameterError>()(
  "ExternalSourceParameterError",
  {
    reason: Schema.Literal("MissingValue", "UnsupportedValue"),
    parameter: Schema.String,
    message: Schema.String,
  },
) {}

/**
 * Returns the source's request (`input`) with its templates filled. Returns the request unchanged
 * if a value is missing, or if no upstream nodes (`inputs`) supply values.
 */
export function templatedSourceInput(spec: NodeSpec, values: ParameterValues): unknown {
  const { input, inputs } = spec;
  return isPlainRecord(input) && Array.isArray(inputs) && inputs.length > 0
    ? Either.getOrElse(fillInputTemplates(input, values), () => input)
    : input;
}

/** Returns the filled input, or the first failure. */
export function fillInputTemplates(
  input: unknown,
  values: ParameterValues,
): Either.Either<unknown, ExternalSourceParameterError> {
  if (typeof input === "string") {
    return fillTemplateString(input, values);
  }
  if (Array.isArray(input)) {
    return Either.all(input.map((item) => fillInputTemplates(item, values)));
  }
  if (isPlainRecord(input)) {
    const members = Object.entries(input).map(([key, member]) =>
      Either.map(fillInputTemplates(member, values), (filled) => [key, filled] as const),
    );
    return Either.map(Either.all(members), (filled) => Object.fromEntries(filled));
  }
  return Either.right(input);
}

export function fillTemplateString(
  text: string,
  values: ParameterValues,
): Either.Either<unknown, ExternalSourceParameterError> {
  const templates = Array.from(text.matchAll(TEMPLATE));
  const only = templates[0];
  if (only && only[0] === text) {
    return valueOf(only[1]!, values);
  }
  const texts = Either.all(templates.map(([, name]) => textOf(name!, values)));
  return Either.map(texts, (filled) => {
    let next = 0;
    return text.replace(TEMPLATE, () => filled[next++]!);
  });
}

/** The names of all templates in an input, each once, in the order in which they appear. */
export function inputTemplateNames(input: unknown): string[] {
  const names = new Set<string>();
  const collect = (value: unknown): void => {
    if (typeof value === "string") {
      for (const [, name] of value.matchAll(TEMPLATE)) {
        names.add(name!);
      }
    } else if (isObjectRecord(value)) {
      Object.values(value).forEach(collect);
    }
  };
  collect(input);
  return [...names];
}

/**
 * Returns a text that contains all placeholders of a spec: its code, or for an external source the
 * templates in its request.
 */
export function parameterTemplateText(spec: NodeSpec): string {
  if (spec.kind === "external_source") {
    return inputTemplateNames(spec.input)
      .map((name) => `{{${name}}}`)
      .join(" ");
  }
  return typeof spec.code === "string" ? spec.code : "";
}

function valueOf(name: string, values: ParameterValues) {
  const value = Object.hasOwn(values, name) ? values[name] : undefined;
  return value === undefined
    ? Either.left(
        new ExternalSourceParameterError({
          reason: "MissingValue",
          parameter: name,
          message: `No value for parameter "${name}". Connect the parameter node as an input with a paramMapping for "${name}".`,
        }),
      )
    : Either.right(value);
}

function textOf(name: string, values: ParameterValues) {
  return Either.flatMap(valueOf(name, values), (value) =>
    typeof value === "string" || typeof value === "number" || typeof value === "boolean"
      ? Either.right(String(value))
      : Either.left(
          new ExternalSourceParameterError({
            reason: "UnsupportedValue",
            parameter: name,
            message: `Parameter "${name}" is a list or object and can only fill a value that is exactly "{{${name}}}".`,
          }),
        ),
  );
}
