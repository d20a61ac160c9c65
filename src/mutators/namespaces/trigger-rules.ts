/**
 * Mutators of automation triggers. They only check their arguments: the product makes the changes
 * elsewhere.
 */
import { Schema } from "effect";
import { defineMutator } from "../framework/define-mutator.ts";
import {
  anyValue,
  anyValues,
  nonEmptyText,
  optionalBoolean,
  optionalOneOf,
  optionalText,
} from "../framework/fields.ts";

const name = nonEmptyText.pipe(Schema.maxLength(256));
const filters = Schema.optional(anyValue);
const notificationChannels = Schema.optional(Schema.Array(Schema.Literal("in_app", "email")));
const writeNothing = async () => {};

export const triggerRules = {
  create: defineMutator(
    Schema.Struct({
      name,
      triggerType: Schema.Literal("cron", "slack", "linear", "github", "internal"),
      triggerConfig: anyValues,
      presetId: nonEmptyText,
      overlapPolicy: optionalOneOf("skip", "buffer_one", "cancel_other", "allow_all"),
      runAsStrategy: optionalOneOf("rule_creator", "trigger_source", "specific_user"),
      runAsUserId: optionalText,
      filters,
      enabled: optionalBoolean,
      notificationChannels,
    }),
    writeNothing,
  ),
  toggle: defineMutator(Schema.Struct({ id: nonEmptyText, enabled: Schema.Boolean }), writeNothing),
  resetToSystemDefault: defineMutator(Schema.Struct({ id: nonEmptyText }), writeNothing),
  update: defineMutator(
    Schema.Struct({
      id: nonEmptyText,
      name: Schema.optional(name),
      triggerConfig: Schema.optional(anyValues),
      filters,
      notificationChannels,
    }),
    writeNothing,
  ),
  delete: defineMutator(Schema.Struct({ id: nonEmptyText }), writeNothing),
  syncPresetUsergroups: defineMutator(
    Schema.Struct({ presetId: nonEmptyText, presetName: nonEmptyText }),
    writeNothing,
  ),
  deletePresetTriggers: defineMutator(Schema.Struct({ presetId: nonEmptyText }), writeNothing),
};
