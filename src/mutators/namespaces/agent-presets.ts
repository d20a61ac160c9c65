/**
 * Mutators of the presets that chats start from. Users can create and change only presets of the
 * category "custom".
 */
import { Schema } from "effect";
import { defineMutator } from "../framework/define-mutator.ts";
import { anyValue, clearableText, nonEmptyText, text, timestamp } from "../framework/fields.ts";
import { requireAgentPresetAccess } from "../guards/agent-presets.ts";
import { requireProjectVisible } from "../guards/projects.ts";

const presetFields = {
  id: text,
  description: clearableText,
  icon: clearableText,
  color: clearableText,
  projectId: clearableText,
  timestamp,
};

export const agentPresets = {
  createPreset: defineMutator(
    Schema.Struct({ ...presetFields, name: nonEmptyText, config: anyValue }),
    async ({ tx, args, ctx }) => {
      await requireProjectVisible(tx, ctx, args.projectId);
      await tx.mutate.agentPresets.insert({
        id: args.id,
        organizationId: ctx.orgId,
        name: args.name,
        description: args.description ?? null,
        icon: args.icon ?? null,
        color: args.color ?? null,
        category: "custom",
        config: args.config,
        projectId: args.projectId ?? null,
        sortOrder: "100",
        isActive: true,
        createdBy: ctx.userId,
        createdAt: args.timestamp,
        updatedAt: args.timestamp,
      });
    },
  ),

  updatePreset: defineMutator(
    Schema.Struct({
      ...presetFields,
      name: Schema.optional(nonEmptyText),
      config: Schema.optional(anyValue),
    }),
    async ({ tx, args: { timestamp, ...preset }, ctx }) => {
      await requireAgentPresetAccess(tx, ctx, preset.id);
      await requireProjectVisible(tx, ctx, preset.projectId);
      await tx.mutate.agentPresets.update({ ...preset, updatedAt: timestamp });
    },
  ),

  deletePreset: defineMutator(Schema.Struct({ id: text, timestamp }), async ({ tx, args, ctx }) => {
    await requireAgentPresetAccess(tx, ctx, args.id);
    await tx.mutate.agentPresets.delete({ id: args.id });
  }),
};
