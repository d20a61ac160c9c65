import { expect, it } from "vitest";
import { attachedRepositories } from "./attached-repositories.ts";

/** Makes a message to which the user has attached these repositories, as in "shop /code/shop". */
const attaching = (...repositories: string[]) => {
  const items = repositories.map((text) => {
    const [repositoryFullName, folderPath] = text.split(" ");
    return { type: "repository", metadata: { repositoryFullName, folderPath } };
  });
  return { parts: [{ type: "data-context", data: { items } }] };
};

it.each([
  {
    when: "the user chooses the folder later",
    messages: [attaching("shop", "site /site"), attaching("shop /shop")],
    folders: { shop: ["/shop"], site: ["/site"] },
  },
  {
    when: "the user attaches the repository again, from another folder",
    messages: [attaching("shop /shop", "site /site"), attaching("shop /shop-2")],
    folders: { shop: ["/shop-2", "/shop"], site: ["/site"] },
  },
  {
    when: "one message has two folders with one name",
    messages: [attaching("shop /a/shop", "shop /b/shop")],
    folders: { shop: ["/a/shop", "/b/shop"] },
  },
])("finds the folders of each repository if $when", ({ messages, folders }) => {
  const found = attachedRepositories(messages).map((each) => [each.name, each.folders]);
  expect(found).toEqual(Object.entries(folders));
});
