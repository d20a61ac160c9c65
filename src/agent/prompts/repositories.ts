/** How an agent gets at source code: the repositories of its chat, or any that it may list. */
import { shellWord } from "../../base/shell-words.ts";
import { fillText, readText } from "./text.ts";

export interface AvailableRepository {
  /** Of the form owner/name. */
  readonly name: string;
  /** The folders to look at first. */
  readonly pathPatterns?: readonly string[] | undefined;
}

const ANY_REPOSITORY = "<owner/repo-name>";

/** The clone commands name the first repository only. */
export function attachedRepositoriesSection(repositories: readonly AvailableRepository[]): string {
  return fillText(readText("repositories/attached"), {
    repositories: repositories.map(repositoryLine).join("\n"),
    cloneCommands: repositoryCloneCommands(repositories[0]?.name || ANY_REPOSITORY),
    cloneNotes: readText("repositories/clone-notes"),
  });
}

export function repositoryAccessSection(): string {
  return fillText(readText("repositories/access"), {
    cloneCommands: repositoryCloneCommands(ANY_REPOSITORY),
    cloneNotes: readText("repositories/clone-notes"),
  });
}

export function repositoryCloneCommands(repository: string): string {
  return fillText(readText("repositories/clone-commands"), {
    repository: repository === ANY_REPOSITORY ? repository : shellWord(repository),
  });
}

function repositoryLine({ name, pathPatterns }: AvailableRepository): string {
  return pathPatterns?.length
    ? `- ${name} (scan focus: ${pathPatterns.join(", ")})`
    : `- ${name} (entire repository)`;
}
