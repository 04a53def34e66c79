import type { PlatformWindow } from '#platform/window-types.ts'
import { answerWindowMenu } from '../../menus/window-menu.ts'
import { requestClose } from '../../windows/close-rules.ts'
import { endDrag, moveDrag, startDrag } from '../../windows/title-bar-drag.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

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
