/**
 * Puts skills into a work directory: as symlinks if they ship with the application, as folders if
 * they are custom.
 */
import { existsSync } from "node:fs";
import { mkdir, readdir, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isInsideDirectory } from "../../base/inside-directory.ts";
import { agentApplication } from "../application.ts";
import { firstExistingPath } from "./shipped-files.ts";

export interface CustomSkill {
  readonly id: string;
  readonly description?: string | null | undefined;
  readonly content: string;
}

const DOCS_SKILL = "kelto-docs";
const CUSTOM_SKILL_MARKER = ".halvex-custom-skill";

export const skillsTargetOf = (workDir: string) => join(workDir, ".opencode", "skills");
const piSkillsPathOf = (workDir: string) => join(workDir, ".pi", "skills");

/** Replaces the skills of an earlier call. Skills that the agent itself has put there stay. */
export async function placeSkills(
  workDir: string,
  skills: {
    /** The ids of all enabled skills, including custom ones. */
    readonly enabledSkills: readonly string[];
    readonly customSkills: readonly CustomSkill[];
  },
): Promise<void> {
  const skillsTarget = skillsTargetOf(workDir);
  await mkdir(skillsTarget, { recursive: true });
  for (const entry of await readdir(skillsTarget, { withFileTypes: true })) {
    const path = join(skillsTarget, entry.name);
    if (entry.isSymbolicLink() || existsSync(join(path, CUSTOM_SKILL_MARKER)))
      await rm(path, { recursive: true, force: true });
  }
  await linkEnabledSkills(skillsTarget, skills.enabledSkills);
  await writeCustomSkills(skillsTarget, skills.customSkills);
}

/** A skill that cannot be linked is only logged. */
async function linkEnabledSkills(skillsTarget: string, enabled: readonly string[]): Promise<void> {
  const candidates = skillsSourceCandidates();
  const skillsSource = firstExistingPath(candidates);
  let linkedSkillCount = 0;
  if (skillsSource === undefined) {
    console.warn("[LocalAgentServer] Skills directory not found, skipping", {
      candidates,
      skillsTarget,
    });
  } else {
    linkedSkillCount = await linkSelected(skillsSource, skillsTarget, enabled).catch((error) => {
      console.error("[LocalAgentServer] Failed to link skills:", error);
      return 0;
    });
  }

  const requiresKeltoDocs = enabled.includes(DOCS_SKILL);
  const docs = docsSkillFiles(skillsTarget);
  console.log("[LocalAgentServer] Skills link diagnostics", {
    skillsSource,
    skillsTarget,
    enabledSkillCount: enabled.length,
    linkedSkillCount,
    requiresKeltoDocs,
    ...docs,
  });
  if (
    skillsSource &&
    requiresKeltoDocs &&
    !(docs.keltoDocsSkillExists && docs.keltoDocsWritingExists)
  ) {
    console.warn("[LocalAgentServer] Required skill files missing", {
      skillsSource,
      skillsTarget,
      ...docs,
    });
  }
}

/** Skips a custom skill whose name is taken in the folder, for example by a shipped skill. */
async function writeCustomSkills(
  skillsTarget: string,
  skills: readonly CustomSkill[],
): Promise<void> {
  for (const skill of skills) {
    const folder = entryOf(skillsTarget, skill.id);
    if (folder === undefined) continue;
    if (existsSync(folder)) {
      console.warn(
        `[LocalAgentServer] Skipping custom skill '${skill.id}' because a built-in skill already exists with that name`,
      );
      continue;
    }
    await mkdir(folder);
    await writeFile(join(folder, CUSTOM_SKILL_MARKER), "custom");
    await writeFile(join(folder, "SKILL.md"), renderCustomSkill(skill));
  }
}

/** Pi looks for the same skills in a folder of its own. */
export async function linkPiSkills(workDir: string): Promise<void> {
  const [skillsSource, skillsTarget] = [skillsTargetOf(workDir), piSkillsPathOf(workDir)];
  await linkFolder(skillsSource, skillsTarget).catch((error) =>
    console.warn("[LocalAgentServer] Failed to link Pi skills:", {
      error,
      skillsSource,
      skillsTarget,
    }),
  );
}

/** The folder of the skills that ship with the application. */
export const resolveSkillsSource = () => firstExistingPath(skillsSourceCandidates());

function skillsSourceCandidates(): string[] {
  const { isPackaged, resources, mainScripts } = agentApplication();
  const inCheckout = join(mainScripts, "../../../packages/agent/skills");
  return [join(resources, "skills"), ...(isPackaged ? [] : [inCheckout])];
}

async function linkSelected(
  source: string,
  target: string,
  ids: readonly string[],
): Promise<number> {
  const shipped = await readdir(source);
  let linked = 0;
  // Only names of entries in `source` are accepted, so no id can lead out of either folder.
  for (const id of ids.filter((wanted) => shipped.includes(wanted))) {
    const [skillSource, skillTarget] = [join(source, id), join(target, id)];
    try {
      await linkFolder(skillSource, skillTarget);
      linked += 1;
    } catch (error) {
      console.error(`[LocalAgentServer] Failed to link skill ${id}:`, {
        error,
        skillSource,
        skillTarget,
      });
    }
  }
  console.log(`[LocalAgentServer] Linked ${linked}/${ids.length} selected skills`);
  return linked;
}

async function linkFolder(folder: string, link: string): Promise<void> {
  await mkdir(dirname(link), { recursive: true });
  await symlink(folder, link, "dir").catch((error: NodeJS.ErrnoException) => {
    if (error.code !== "EEXIST") throw error;
  });
}

function docsSkillFiles(skillsTarget: string) {
  const keltoDocsSkillPath = join(skillsTarget, DOCS_SKILL, "SKILL.md");
  const keltoDocsWritingPath = join(skillsTarget, DOCS_SKILL, "writing.md");
  return {
    keltoDocsSkillPath,
    keltoDocsSkillExists: existsSync(keltoDocsSkillPath),
    keltoDocsWritingPath,
    keltoDocsWritingExists: existsSync(keltoDocsWritingPath),
  };
}

/**
 * Returns the folder for a custom skill. Its id comes from outside, so the folder must lie directly
 * in `skillsTarget`. One level deeper, it could lead through a symlink into a shipped skill.
 */
function entryOf(skillsTarget: string, id: string): string | undefined {
  const folder = join(skillsTarget, id);
  if (isInsideDirectory(folder, skillsTarget) && dirname(folder) === skillsTarget) return folder;
  console.warn("[LocalAgentServer] Invalid skill path:", id);
  return undefined;
}

function renderCustomSkill({ id, description, content }: CustomSkill): string {
  const summary = description?.trim() || "Custom skill configured in Kelto";
  const indented = summary.split(/\r\n?|\n/).map((line) => `  ${line}`);
  return [
    "---",
    `name: "${id}"`,
    "description: >",
    ...indented,
    "---",
    "",
    content.trim(),
    "",
  ].join("\n");
}
