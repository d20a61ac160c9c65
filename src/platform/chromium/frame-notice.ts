/** What the guard of a frame tells the main process. A frame may be hostile, so each is decoded. */
import { Schema } from "effect";

const notice = <const Kind extends string, Fields extends Schema.Struct.Fields>(
  kind: Kind,
  fields: Fields,
) => Schema.Struct({ kind: Schema.Literal(kind), ...fields });
const { Boolean: Flag, String: Text } = Schema;

/** Within the page in its own pixels; a frame knows only the place on the screen. */
export const MenuPlace = Schema.Struct({
  on: Schema.Literal("page", "screen"),
  x: Schema.Finite,
  y: Schema.Finite,
});
export type MenuPlace = typeof MenuPlace.Type;

export const FrameNotice = Schema.Union(
  notice("newWindow", { url: Text }),
  /** The top frame was stopped on its way to an address without a request. */
  notice("leave", { url: Text }),
  /** A frame within the page wanted a window or another program without a click. */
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
