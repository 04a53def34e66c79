/*
 * Carries out what a page asks for its own window, such as sizing, closing, menus and dragging by
 * the title bar. A drag start stores the pointer and the window's bounds, each move works from
 * that stored start, and the end removes it.
 */
import type { PlatformWindow, Rectangle } from '#platform/window-types.ts'
import type { PointerPosition } from '#shared/bridge/window.ts'
import { answerWindowMenu } from '../../menus/window-menu.ts'
import { requestClose } from '../../windows/close-rules.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

type Drag = Readonly<{ pointer: PointerPosition; bounds: Rectangle }>

/**
 * The keys are weak, so a drag that never ended does not keep its window in memory.
 */
const drags = new WeakMap<PlatformWindow, Drag>()

const toggleMaximize = (window: PlatformWindow) =>
  answer(() => (window.isMaximized() ? window.restore() : window.maximize()))

export type MenuServices = Readonly<{ openApplicationMenu(window: PlatformWindow): void }>

export const windowHandlers = ({ openApplicationMenu }: MenuServices) =>
  ({
    minimize: window => answer(() => window.minimize()),
    toggleMaximize,
    close: window => answer(() => requestClose(window)),
    reload: window => answer(() => window.reload()),
    isMaximized: window => window.isMaximized(),
    titlebarDoubleClick: toggleMaximize,
    titlebarDragStart: (window, pointer) => answer(() => startDrag(window, pointer)),
    titlebarDragMove: (window, pointer) => answer(() => moveDrag(window, pointer)),
    titlebarDragEnd: window => answer(() => endDrag(window)),
    openApplicationMenu: window => answer(() => openApplicationMenu(window)),
    answerMenu: (window, menuId, picked) => answer(() => answerWindowMenu(window, menuId, picked)),
  }) satisfies HandlersOf<'window'>

const startDrag = (window: PlatformWindow, pointer: PointerPosition): void =>
  void drags.set(window, { pointer, bounds: window.getBounds() })

/** Moves the window as far as the pointer has moved since the start. */
const moveDrag = async (window: PlatformWindow, pointer: PointerPosition): Promise<void> => {
  const start = drags.get(window)
  // Moves that come before a start or after the end are ignored.
  if (!start) return
  // Measured from the start and not from the last move, so rounding errors do not add up: 100 +
  // 55.4 - 40 = 115.4 becomes 115.
  const x = Math.round(start.bounds.x + pointer.x - start.pointer.x)
  const y = Math.round(start.bounds.y + pointer.y - start.pointer.y)
  await window.setBounds({ x, y })
}

const endDrag = (window: PlatformWindow): void => void drags.delete(window)
