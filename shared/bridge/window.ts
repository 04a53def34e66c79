import type { WindowMenu } from '#shared/types/menus.ts'
import { event, operation, plainOperation } from './table.ts'

/** Place on the screen, in pixels. */
export type PointerPosition = Readonly<{ x: number; y: number }>

/** Operations on the calling window. */
export const windowTable = {
  minimize: operation<[], true>(),
  toggleMaximize: operation<[], true>(),
  close: operation<[], true>(),
  /** Loads the window's page again, which a page cannot do by itself. */
  reload: operation<[], true>(),
  isMaximized: plainOperation<[], boolean>(),
  onMaximizeChanged: event<boolean>(),
  /** Does what the system does on a double click on its own title bar. */
  titlebarDoubleClick: operation<[], true>(),
  /** Takes the place where the button went down. The window then follows the pointer. */
  titlebarDragStart: operation<[pointer: PointerPosition], true>(),
  titlebarDragMove: operation<[pointer: PointerPosition], true>(),
  titlebarDragEnd: operation<[], true>(),
  /** Opens the application menu at the top of the window. */
  openApplicationMenu: operation<[], true>(),
  /** The window draws the menu in place of any earlier one, and answers once. */
  onMenuRequested: event<WindowMenu>(),
  /** Takes the action of the picked item, or null when the menu was dismissed. */
  answerMenu: operation<[menuId: number, picked: string | null], true>(),
} as const
