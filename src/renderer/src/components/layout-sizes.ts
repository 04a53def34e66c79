// How wide the columns of a screen may be, in pixels. Remembered widths are kept within these bounds.

export type ColumnBounds = Readonly<{ least: number; first: number; most: number }>

export const SIDEBAR_BOUNDS: ColumnBounds = { least: 180, first: 220, most: 360 }
export const LIST_BOUNDS: ColumnBounds = { least: 280, first: 360, most: 560 }
export const AGENT_BOUNDS: ColumnBounds = { least: 252, first: 320, most: 640 }

/** The preview beside the list of the assistant's home. */
export const PREVIEW_BOUNDS: ColumnBounds = { least: 320, first: 400, most: 640 }

/** The pane for reading takes the room that the other columns leave, and at least this much. */
export const DETAIL_LEAST_WIDTH = 400
/** The widths in a small or zoomed window that has no room for the least ones. */
export const SQUEEZED_DETAIL_WIDTH = 240
export const SQUEEZED_LIST_WIDTH = 216

export const HANDLE_WIDTH = 8
export const PANES_GUTTER = 12
/** The part of the gutter in which the sidebar's own scrollbar lies. */
export const SIDEBAR_GUTTER_EDGE = 8

/** Keeps a width within its bounds. If the room is smaller than the least width, the least width wins. */
export const clampColumnWidth = ({ least, most }: ColumnBounds, width: number, room = most): number =>
  Math.max(least, Math.min(width, room, most))
