/** The application menu and the window's context menu, made of the platform's standard roles. */
import type { MenuItem, PageEvents } from "../../platform/desktop.ts";

const SEPARATOR: MenuItem = { separator: true };
const roles = (...names: string[]): MenuItem[] =>
  names.map((name) => (name === "-" ? SEPARATOR : { role: name }));

export function buildApplicationMenuTemplate(isMac: boolean, appName: string): MenuItem[] {
  const application = {
    label: appName,
    items: roles("about", "-", "services", "-", "hide", "hideOthers", "unhide", "-", "quit"),
  };
  const edit = isMac
    ? roles(
        "undo",
        "redo",
        "-",
        "cut",
        "copy",
        "paste",
        "pasteAndMatchStyle",
        "delete",
        "selectAll",
      )
    : roles("undo", "redo", "-", "cut", "copy", "paste", "delete", "-", "selectAll");
  return [
    ...(isMac ? [application] : []),
    { label: "File", items: roles(isMac ? "close" : "quit") },
    { label: "Edit", items: edit },
    {
      label: "View",
      items: roles(
        "reload",
        "forceReload",
        "-",
        "resetZoom",
        "zoomIn",
        "zoomOut",
        "-",
        "togglefullscreen",
      ),
    },
    {
      label: "Window",
      items: isMac ? roles("minimize", "zoom", "-", "front") : roles("minimize", "close"),
    },
    { label: "Help", items: [{ role: "toggleDevTools", label: "Toggle Developer Tools" }] },
  ];
}

type MenuPlace = Pick<PageEvents["contextMenu"], "isEditable" | "selectedText" | "can">;

/** Returns an empty list where the browser's own menu should appear. */
export function buildContextMenuTemplate({ isEditable, selectedText, can }: MenuPlace): MenuItem[] {
  const item = (role: keyof typeof can): MenuItem => ({ role, enabled: can[role] });
  if (isEditable) {
    return [
      item("undo"),
      item("redo"),
      SEPARATOR,
      item("cut"),
      item("copy"),
      item("paste"),
      SEPARATOR,
      item("selectAll"),
    ];
  }
  return selectedText.trim() === "" ? [] : [item("copy")];
}
