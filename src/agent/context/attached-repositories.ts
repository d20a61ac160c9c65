/** The source code that a chat is about: in a folder of this computer, or to be cloned. */
import { listOrEmpty } from "../../base/untyped-values.ts";
import { collectContextItems } from "./collect-context.ts";
import { recordOf, textOf } from "./item-fields.ts";

export interface AttachedRepository {
  /** Of the form owner/name. */
  readonly name: string;
  /** On this computer, or on the one where it was attached. */
  readonly folder: string | undefined;
  /** The folders to look at first. */
  readonly pathPatterns: readonly string[];
}

export function attachedRepositories(messages: readonly unknown[]): AttachedRepository[] {
  return collectContextItems(messages).flatMap(({ type, title, metadata }) => {
    if (type !== "repository") return [];
    const { repositoryFullName, folderPath, pathPatterns } = recordOf(metadata) ?? {};
    const name = textOf(repositoryFullName) ?? textOf(title);
    if (name === undefined) return [];
    return [
      {
        name,
        folder: textOf(folderPath),
        pathPatterns: listOrEmpty(pathPatterns).flatMap((pattern) => textOf(pattern) ?? []),
      },
    ];
  });
}
