/** Keeps credentials out of failures and spans, which hosts show and log. */
import { inspect } from "node:util";
import { Array as Arrays, Effect, ParseResult, Redacted, type Tracer } from "effect";
import { redactSecretValues } from "../../host-fetch/redaction.ts";

/** A shorter beginning of a secret tells little, and could end a text by chance. */
const SHORTEST_REMNANT = 8;
const OMITTED = "(omitted)";

export function withoutSecrets(text: string, secrets: readonly string[]): string {
  // `fetch` trims a header's value before it sends or quotes it.
  const forms = secrets.flatMap((secret) => [secret, secret.trim()]);
  return redactSecretValues(text, [...forms, ...forms.map((form) => remnantAtEnd(text, form))]);
}

/** Looks beyond the message: the causes of a failed `fetch` hold the bytes that it could not read. */
export function holdsSecret(failure: unknown, secrets: readonly string[]): boolean {
  const whole = inspect(failure, { depth: 8, customInspect: false, maxStringLength: null });
  return withoutSecrets(whole, secrets) !== whole;
}

/** A span keeps the result of its work, which here holds credentials, or an unchecked answer that may. */
export function withSecretSpan(name: string, options?: Tracer.SpanOptions) {
  return <Value, Failure>(step: Effect.Effect<Value, Failure>) =>
    step.pipe(
      Effect.map(Redacted.make),
      Effect.withSpan(name, options),
      Effect.map(Redacted.value),
    );
}

/** Says what was expected where, but not what came: a wrong server may answer with the request's headers. */
export function withoutValues({ issue }: ParseResult.ParseError): ParseResult.ParseError {
  return ParseResult.parseError(issueWithoutValues(issue));
}

/** A long refusal is cut, and the cut may go through a secret. */
function remnantAtEnd(text: string, secret: string): string {
  for (let length = secret.length; length >= SHORTEST_REMNANT; length--) {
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
