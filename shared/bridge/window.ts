import type { WindowMenu } from '#shared/types/menus.ts'
import { event, operation, plainOperation } from './table.ts'

/** On the screen, in pixels. */
export type PointerPosition = Readonly<{ x: number; y: number }>

/** The window that calls: its size, its place and its life. */
export const windowTable = {
  minimize: operation<[], true>(),
  toggleMaximize: operation<[], true>(),
  close: operation<[], true>(),
  /** Starts its page anew. A page cannot do that by itself. */
  reload: operation<[], true>(),
  isMaximized: plainOperation<[], boolean>(),
  onMaximizeChanged: event<boolean>(),
  /** Does what the system does on its own title bar. */
  titlebarDoubleClick: operation<[], true>(),
  /** Where the button went down. The window then follows the pointer. */
  titlebarDragStart: operation<[pointer: PointerPosition], true>(),
  titlebarDragMove: operation<[pointer: PointerPosition], true>(),
  titlebarDragEnd: operation<[], true>(),
  /** At the top of the window. */
  openApplicationMenu: operation<[], true>(),
  /** The window draws it in place of any earlier one, and answers once. */
  onMenuRequested: event<WindowMenu>(),
  /** With the action of the picked item; null when the menu was dismissed. */
  answerMenu: operation<[menuId: number, picked: string | null], true>(),
} as const
