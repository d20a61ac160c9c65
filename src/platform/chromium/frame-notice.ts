/**
 * What the guard script of a frame reports. The frame may be hostile, so each notice is decoded.
 */
import { Schema } from "effect";

const notice = <const Kind extends string, Fields extends Schema.Struct.Fields>(
  kind: Kind,
  fields: Fields,
) => Schema.Struct({ kind: Schema.Literal(kind), ...fields });
const { Boolean: Flag, String: Text } = Schema;

/**
 * Where the user has opened a context menu, in CSS pixels on the page or on the screen. A frame
 * within the page knows only the place on the screen.
 */
export const MenuPlace = Schema.Struct({
  on: Schema.Literal("page", "screen"),
  x: Schema.Finite,
  y: Schema.Finite,
});
export type MenuPlace = typeof MenuPlace.Type;

export const FrameNotice = Schema.Union(
  notice("newWindow", { url: Text }),
  /**
   * The guard stopped the top frame on its way to an address without a request, such as `mailto:`.
   */
  notice("leave", { url: Text }),
  /** A frame within the page tried to open a window or another program without a click. */
  notice("blocked", { url: Text }),
  notice("denied", { permission: Text, url: Text }),
  notice("keys", { keys: Text }),
  /** The window was moved or resized. */
  notice("bounds", {}),
  notice("focus", { hasFocus: Flag }),
  notice("contextMenu", {
    place: MenuPlace,
    menu: Schema.Struct({
      isEditable: Flag,
      selectedText: Text,
      can: Schema.Struct({
        undo: Flag,
        redo: Flag,
        cut: Flag,
        copy: Flag,
        paste: Flag,
        selectAll: Flag,
      }),
    }),
  }),
);
export type FrameNotice = typeof FrameNotice.Type;

export const decodeFrameNotice = Schema.decodeOption(Schema.parseJson(FrameNotice));
