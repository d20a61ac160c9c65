/**
 * Mutators of projects: their members, and the reports, chats, presets and context links in them.
 */
import { Schema } from "effect";
import { type Mutation, defineMutator } from "../framework/define-mutator.ts";
import { clearableText, nonEmptyText, text, texts, timestamp } from "../framework/fields.ts";
import { query } from "../framework/statements.ts";
import { requireAgentPresetAccess } from "../guards/agent-presets.ts";
import { itemTarget, rejectForeignTargets } from "../guards/foreign-targets.ts";
import {
  requireAvailableHome,
  requireContextLinkAccess,
  requireProjectEditAuthority,
  requireProjectLifecycleAuthority,
  requireProjectVisible,
} from "../guards/projects.ts";
import { requireReportAccess } from "../guards/reports.ts";

const ProjectArgs = Schema.Struct({ projectId: text });
/** `projectId` is null when an item is taken out of its project. */
const moveFields = { projectId: Schema.NullOr(text), timestamp };

export const SetAgentProjectArgs = Schema.Struct({ agentId: text, ...moveFields });

export async function setAgentProject({
  tx,
  args,
  ctx,
}: Mutation<typeof SetAgentProjectArgs.Type>) {
  const { agentId, projectId, timestamp } = args;
  await requireProjectVisible(tx, ctx, projectId);
  await tx.mutate.agents.update({ id: agentId, projectId, updatedAt: timestamp });
}

export const projects = {
  createProject: defineMutator(
    Schema.Struct({ id: text, name: nonEmptyText, description: clearableText, timestamp }),
    ({ tx, args: { id, name, description = null, timestamp }, ctx }) =>
      tx.mutate.projects.insert({
        id,
        organizationId: ctx.orgId,
        name,
        description,
        createdBy: ctx.userId,
        sortOrder: 0,
        createdAt: timestamp,
        updatedAt: timestamp,
      }),
  ),

  updateProject: defineMutator(
    Schema.Struct({
      projectId: text,
      name: Schema.optional(nonEmptyText),
      description: clearableText,
      timestamp,
    }),
    async ({ tx, args: { projectId, timestamp, ...fields }, ctx }) => {
      await requireProjectEditAuthority(tx, ctx, projectId, "edit");
      await tx.mutate.projects.update({ id: projectId, ...fields, updatedAt: timestamp });
    },
  ),

  setProjectHome: defineMutator(
    Schema.Struct({ projectId: text, homeArtifactId: Schema.NullOr(Schema.UUID), timestamp }),
    async ({ tx, args: { projectId, homeArtifactId, timestamp }, ctx }) => {
      await requireProjectEditAuthority(tx, ctx, projectId, "edit");
      await requireAvailableHome(tx, ctx, projectId, homeArtifactId);
      await tx.mutate.projects.update({ id: projectId, homeArtifactId, updatedAt: timestamp });
    },
  ),

  updateShareSettings: defineMutator(
    Schema.Struct({
      projectId: text,
      shareScope: Schema.Literal("private", "organization"),
      /**
       * The ids of the member rows that the client has. Only a client deletes exactly these rows:
       * the server deletes all stored members of the project.
       */
      previousMemberIds: texts,
      members: Schema.Array(Schema.Struct({ id: text, memberUserId: text })),
      timestamp,
    }),
    async ({ tx, args, ctx }) => {
      const { projectId, shareScope, timestamp } = args;
      const stored = await requireProjectEditAuthority(tx, ctx, projectId, "share");
      const rowIdsByUser = new Map(args.members.map(({ id, memberUserId }) => [memberUserId, id]));
      if (stored) {
        rowIdsByUser.delete(stored.createdBy);
      }
      await tx.mutate.projects.update({ id: projectId, shareScope });
      if (tx.location === "server") {
        await query(
          tx,
          "delete from project_user_access where project_id = $1 and organization_id = $2",
          [projectId, ctx.orgId],
        );
      } else {
        for (const id of args.previousMemberIds) {
          await tx.mutate.projectUserAccess.delete({ id });
        }
      }
      for (const [userId, id] of rowIdsByUser) {
        await tx.mutate.projectUserAccess.insert({
          id,
          organizationId: ctx.orgId,
          projectId,
          userId,
          createdAt: timestamp,
          updatedAt: timestamp,
        });
      }
    },
  ),

  archiveProject: defineMutator(ProjectArgs, async ({ tx, args, ctx }) => {
    await requireProjectLifecycleAuthority(tx, ctx, args.projectId, "archive");
    await tx.mutate.projects.update({
      id: args.projectId,
      archivedAt: Date.now(),
      archivedBy: ctx.userId,
    });
  }),

  restoreProject: defineMutator(ProjectArgs, async ({ tx, args, ctx }) => {
    await requireProjectLifecycleAuthority(tx, ctx, args.projectId, "restore");
    await tx.mutate.projects.update({ id: args.projectId, archivedAt: null, archivedBy: null });
  }),

  deleteProject: defineMutator(ProjectArgs, async ({ tx, args, ctx }) => {
    await requireProjectLifecycleAuthority(tx, ctx, args.projectId, "delete");
    await tx.mutate.projects.delete({ id: args.projectId });
  }),

  reorderProjects: defineMutator(
    Schema.Struct({
      orderedProjects: Schema.Array(Schema.Struct({ projectId: text, sortOrder: Schema.Number })),
    }),
    async ({ tx, args, ctx }) => {
      // Locks the projects in the order of their ids, so that concurrent calls cannot deadlock.
      const projects = args.orderedProjects.toSorted((a, b) =>
        a.projectId < b.projectId ? -1 : 1,
      );
      for (const { projectId } of projects) {
        await requireProjectEditAuthority(tx, ctx, projectId, "reorder");
      }
      for (const { projectId, sortOrder } of projects) {
        await tx.mutate.projects.update({ id: projectId, sortOrder });
      }
    },
  ),

  addContextLink: defineMutator(
    Schema.Struct({
      id: text,
      projectId: text,
      contextItemType: Schema.Literal(
        "dataset",
        "metric",
        "query",
        "report",
        "file",
        "notion",
        "linear",
        "google-drive",
        "repository",
        "project",
        "looker",
      ),
      contextItemId: text,
      contextItemTitle: text,
      timestamp,
    }),
    async ({ tx, args: { timestamp, ...link }, ctx }) => {
      await requireProjectVisible(tx, ctx, link.projectId);
      await rejectForeignTargets(tx, ctx, itemTarget(link.contextItemType, link.contextItemId));
      const reportId = link.contextItemType === "report" ? link.contextItemId : null;
      const report =
        reportId === null ? undefined : await requireReportAccess(tx, ctx, reportId, "edit");
      await tx.mutate.projectContextLinks.insert({
        ...link,
        ...(report && { contextItemTitle: report.title }),
        organizationId: ctx.orgId,
        reportId,
        createdAt: timestamp,
      });
    },
  ),

  removeContextLink: defineMutator(Schema.Struct({ id: text }), async ({ tx, args, ctx }) => {
    await requireContextLinkAccess(tx, ctx, args.id);
    await tx.mutate.projectContextLinks.delete({ id: args.id });
  }),

  setReportProject: defineMutator(
    Schema.Struct({ reportId: text, ...moveFields }),
    async ({ tx, args: { reportId, projectId, timestamp }, ctx }) => {
      await requireReportAccess(tx, ctx, reportId, "edit");
      await requireProjectVisible(tx, ctx, projectId);
      await tx.mutate.reports.update({ id: reportId, projectId, updatedAt: timestamp });
    },
  ),

  setAgentProject: defineMutator(SetAgentProjectArgs, setAgentProject),

  setAgentPresetProject: defineMutator(
    Schema.Struct({ presetId: text, ...moveFields }),
    async ({ tx, args: { presetId, projectId, timestamp }, ctx }) => {
      await requireAgentPresetAccess(tx, ctx, presetId);
      await requireProjectVisible(tx, ctx, projectId);
      await tx.mutate.agentPresets.update({ id: presetId, projectId, updatedAt: timestamp });
    },
  ),
};
