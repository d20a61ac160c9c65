/*
 * Pins down who may view, change, archive or delete chats, reports and projects, and what a
 * refused user is told. The tests follow the path of a request: sharing settings and a personal
 * grant give an access level, the level and the permissions give a decision, and the reason for a
 * denial gives a message. Decisions are plain objects, so authority, denial and override can be
 * checked side by side.
 */
import { describe, expect, it } from "vitest";
import {
  type AccessLevel,
  chatDenialMessage,
  decideAgentLifecycleAction,
  decideOwnerAuthority,
  decideProjectAuthority,
  decideProjectLifecycleAction,
  decideReportLifecycleAction,
  projectDenialMessage,
  reportDenialMessage,
  resolveAgentAccess,
  resolveReportAccess,
  type Sharing,
} from "./permissions.ts";

const WRITE = "org:product:write";
const ADMIN = "org:admin:manage";

describe("access of a member who is not the owner", () => {
  // The third row shows where the two kinds differ: with edit for the organisation and a personal
  // grant of view, a chat follows the grant and gives view, while a report keeps the higher level,
  // edit. Private sharing cancels orgAccess, but a personal grant still counts.
  it.each<{ sharing: Sharing; grant?: AccessLevel; chat: AccessLevel; report: AccessLevel }>([
    { sharing: {}, chat: "view", report: "view" },
    { sharing: { orgAccess: "edit" }, chat: "edit", report: "edit" },
    { sharing: { orgAccess: "edit" }, grant: "view", chat: "view", report: "edit" },
    { sharing: { orgAccess: "view" }, grant: "edit", chat: "edit", report: "edit" },
    { sharing: { shareScope: "private", orgAccess: "edit" }, chat: "none", report: "none" },
    { sharing: { shareScope: "private" }, grant: "view", chat: "view", report: "view" },
  ])(
    "$sharing and the personal grant $grant give access $chat to a chat, $report to a report",
    ({ sharing, grant, chat, report }) => {
      const userGrant = grant && { userId: "me", access: grant };
      // The item carries both userId and createdBy, so that one object can serve as a chat and as
      // a report.
      const item = { ...sharing, userId: "other", createdBy: "other" };
      expect(resolveAgentAccess({ actorUserId: "me", agent: item, userGrant })).toBe(chat);
      expect(resolveReportAccess({ actorUserId: "me", report: item, userGrant })).toBe(report);
      // The owner gets "owner" under every sharing setting in the table, even a private one.
      expect(resolveAgentAccess({ actorUserId: "other", agent: item, userGrant })).toBe("owner");
      expect(resolveReportAccess({ actorUserId: "other", report: item, userGrant })).toBe("owner");
    },
  );
});

describe("decisions about authority", () => {
  // A row names either an authority or a denial, and the one left out is expected to be null.
  // Admin permission alone is not enough: without WRITE even the owner is refused. With both
  // permissions, an admin may act on an item that is not visible to them.
  it.each<{ access: AccessLevel; permissions: string[]; authority?: string; denial?: string }>([
    { access: "owner", permissions: [WRITE], authority: "owner" },
    { access: "owner", permissions: [ADMIN, WRITE], authority: "owner" },
    { access: "owner", permissions: [ADMIN], denial: "missing_product_write" },
    { access: "edit", permissions: [WRITE, "org:other"], denial: "not_owner" },
    { access: "none", permissions: [WRITE], denial: "not_visible" },
    { access: "none", permissions: [ADMIN, WRITE], authority: "admin_override" },
  ])(
    "a user with access $access and $permissions gets authority $authority, denial $denial",
    (expected) => {
      const { access, permissions, authority = null, denial = null } = expected;
      // An owner who is also an admin acts as owner, so isOverride stays false. The expected
      // resolvedAuthority lists WRITE before ADMIN whatever order the user's permissions have, and
      // leaves out others such as "org:other".
      expect(decideOwnerAuthority({ permissions, access })).toEqual({
        allowed: denial === null,
        authority,
        isOverride: authority === "admin_override",
        denial,
        requiredAuthority: access === "owner" ? ["owner"] : ["owner", "admin_override"],
        resolvedAuthority: [WRITE, ADMIN].filter((key) => permissions.includes(key)),
      });
    },
  );

  // Projects go by the creator and not by an access level, so the decision takes the acting user's
  // id, and the names change to "creator" and "not_creator".
  it("gives authority over a project to its creator and to admins", () => {
    const project = { createdBy: "creator" };
    const decide = (actorUserId: string, ...permissions: string[]) =>
      decideProjectAuthority({ actorUserId, permissions, project });
    expect(decide("creator", WRITE)).toMatchObject({
      authority: "creator",
      requiredAuthority: ["creator"],
    });
    expect(decide("me", WRITE)).toMatchObject({ allowed: false, denial: "not_creator" });
    expect(decide("me", WRITE, ADMIN)).toMatchObject({ allowed: true, isOverride: true });
  });

  it("reports the user's authority even if the item's state forbids the change", () => {
    const permissions = [WRITE, ADMIN];
    // With access "none" and another creator, the authority can come only from the admin
    // permission. The constant assertion keeps "none" a literal, as the access type requires.
    const archived = { access: "none", isArchived: true, createdBy: "other" } as const;
    const live = { ...archived, isArchived: false };
    // The denial concerns the state alone, so authority and isOverride must still be reported next
    // to allowed: false.
    const conflict = {
      allowed: false,
      denial: "state_conflict",
      authority: "admin_override",
      isOverride: true,
    };
    const chat = (action: "archive" | "restore" | "delete", agent: typeof live | typeof archived) =>
      decideAgentLifecycleAction({ action, permissions, agent });
    // Each action needs the right starting state: archive a live item, restore an archived one,
    // and delete only what has been archived before.
    expect(chat("archive", archived)).toMatchObject(conflict);
    expect(chat("restore", live)).toMatchObject(conflict);
    expect(chat("delete", live)).toMatchObject(conflict);
    expect([chat("archive", live), chat("delete", archived)]).toMatchObject([
      { allowed: true },
      { allowed: true },
    ]);
    expect(
      decideReportLifecycleAction({ action: "archive", permissions, report: archived }),
    ).toMatchObject(conflict);
    // The acting user "me" did not create the project, so the override is what gives authority
    // here too.
    expect(
      decideProjectLifecycleAction({
        action: "delete",
        actorUserId: "me",
        permissions,
        project: live,
      }),
    ).toMatchObject(conflict);
  });
});

// The two lists are compared by position, so a new call needs its message at the same place. For
// projects, share is worded as changing who can see it. A state conflict on reorder gets a general
// sentence, while restore names the actual state. The last call expects undefined: that pair of
// action and denial has no message, so callers must handle a missing text.
it("tells the user why a change is refused", () => {
  expect([
    chatDenialMessage("archive", "missing_product_write"),
    chatDenialMessage("delete", "not_owner"),
    chatDenialMessage("delete", "state_conflict"),
    reportDenialMessage("restore", "not_visible"),
    reportDenialMessage("archive", "state_conflict"),
    projectDenialMessage("share", "missing_product_write"),
    projectDenialMessage("share", "not_creator"),
    projectDenialMessage("reorder", "not_creator"),
    projectDenialMessage("reorder", "state_conflict"),
    projectDenialMessage("restore", "state_conflict"),
    projectDenialMessage("delete", "not_visible"),
  ]).toEqual([
    "You do not have permission to archive chats in this workspace.",
    "Only the person who owns this chat, or a workspace admin, can delete it.",
    "Archive this chat before deleting it permanently.",
    "This report is not shared with you.",
    "This report is already archived.",
    "You do not have permission to change project visibility in this workspace.",
    "Only the person who created this project, or a workspace admin, can change who can see it.",
    "Only the person who created this project, or a workspace admin, can reorder it.",
    "This project cannot be changed in its current state.",
    "This project is not archived.",
    undefined,
  ]);
});
