/**
 * Validates agent ids before they are used in environment variables or file names. The cloud itself
 * only uses UUIDs.
 */
import { Either, ParseResult, Schema } from "effect";

export const AgentIdFormat = Schema.String.pipe(
  Schema.filter((id) => {
    if (id === "") return "AgentId cannot be empty";
    return (
      /^[\w-]+$/.test(id) ||
      "Invalid AgentId format. Only alphanumeric, underscore, and hyphen characters are allowed."
    );
  }),
  Schema.brand("AgentId"),
);
export type AgentIdFormat = typeof AgentIdFormat.Type;

export class InvalidAgentIdError extends Schema.TaggedError<InvalidAgentIdError>()(
  "InvalidAgentIdError",
  { message: Schema.String },
) {}

/** Throws an error whose message is shown to the user. */
export function parseAgentId(id: string): AgentIdFormat {
  return Either.getOrThrowWith(Schema.decodeEither(AgentIdFormat)(id), (error) => {
    const [issue] = ParseResult.ArrayFormatter.formatErrorSync(error);
    return new InvalidAgentIdError({ message: issue?.message ?? error.message });
  });
}
