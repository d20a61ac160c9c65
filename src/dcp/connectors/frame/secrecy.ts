/** Keeps credentials out of errors and spans, which hosts show and log. */
import { inspect } from "node:util";
import { Array as Arrays, Effect, ParseResult, Redacted, type Tracer } from "effect";
import { redactSecretValues } from "../../host-fetch/redaction.ts";

/**
 * A text can be cut off inside a secret. The part that is left is redacted if it has at least this
 * length. A shorter part can also be ordinary text.
 */
const MIN_CUT_LENGTH = 8;
const OMITTED = "(omitted)";

export function withoutSecrets(text: string, secrets: readonly string[]): string {
  // `fetch` trims a header's value before it sends or quotes it.
  const forms = secrets.flatMap((secret) => [secret, secret.trim()]);
  return redactSecretValues(text, [...forms, ...forms.map((form) => cutSecretAtEnd(text, form))]);
}

/** Searches the whole error: the cause of a failed `fetch` can contain the bytes received. */
export function holdsSecret(failure: unknown, secrets: readonly string[]): boolean {
  const whole = inspect(failure, { depth: 8, customInspect: false, maxStringLength: null });
  return withoutSecrets(whole, secrets) !== whole;
}

/** Runs a step in a span. Hides the result from the span, since it can contain credentials. */
export function withSecretSpan(name: string, options?: Tracer.SpanOptions) {
  return <Value, Failure>(step: Effect.Effect<Value, Failure>) =>
    step.pipe(
      Effect.map(Redacted.make),
      Effect.withSpan(name, options),
      Effect.map(Redacted.value),
    );
}

/** Removes the values from a decode error, since a wrong server can echo the request's headers. */
export function withoutValues({ issue }: ParseResult.ParseError): ParseResult.ParseError {
  return ParseResult.parseError(issueWithoutValues(issue));
}

/** Returns the part of a secret with which the text ends, since long error messages are cut off. */
function cutSecretAtEnd(text: string, secret: string): string {
  for (let length = secret.length; length >= MIN_CUT_LENGTH; length--) {
    if (text.endsWith(secret.slice(0, length))) return secret.slice(0, length);
  }
  return secret;
}

function issueWithoutValues(issue: ParseResult.ParseIssue): ParseResult.ParseIssue {
  switch (issue._tag) {
    case "Pointer":
      return new ParseResult.Pointer(issue.path, OMITTED, issueWithoutValues(issue.issue));
    case "Composite": {
      const issues = "_tag" in issue.issues ? Arrays.of(issue.issues) : issue.issues;
      return new ParseResult.Composite(issue.ast, OMITTED, Arrays.map(issues, issueWithoutValues));
    }
    case "Refinement":
      return new ParseResult.Refinement(
        issue.ast,
        OMITTED,
        issue.kind,
        issueWithoutValues(issue.issue),
      );
    case "Type":
      return new ParseResult.Type(issue.ast, OMITTED, issue.message);
    default:
      return issue;
  }
}
