import { expect, it } from "vitest";
import { desktopWorktreeSlug } from "./worktree-slug.ts";

it.each([
  ["/home/ada/Code/Kelto.Desktop", "code-kelto-desktop"],
  ["/home/ada/--work--/_fix #12_/", "work-fix-12"],
  ["/srv/x/../été/main", "t-main"],
  ["/kelto", "kelto"],
  ["/", "local"],
])("the build in %s gets the slug %s", (checkout, slug) => {
  expect(desktopWorktreeSlug(checkout)).toBe(slug);
});
