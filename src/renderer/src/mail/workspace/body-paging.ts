// Lets one key read on: it pages through the open message, and at its end opens the next.

import type { createMessageNavigation } from './message-navigation.ts'
import type { Direction, WorkspaceContext } from './workspace-context.ts'

type Context = Pick<WorkspaceContext<typeof createMessageNavigation>, 'readingPane' | 'actions'>

/** Zoomed pages end a fraction of a pixel short of their edge. */
const EDGE_TOLERANCE_PX = 2

export const createBodyPaging = ({ readingPane, actions }: Context) => ({
  smartScrollOrAdvance(direction: Direction): void {
    const body = readingPane.value?.findBodyFrame()?.contentDocument?.scrollingElement
    if (body && canScroll(body, direction))
      body.scrollBy({ top: direction * body.clientHeight, behavior: 'instant' })
    else actions.advanceMessage(direction)
  },
})

const canScroll = ({ scrollTop, scrollHeight, clientHeight }: Element, direction: Direction): boolean =>
  (direction > 0 ? scrollHeight - clientHeight - scrollTop : scrollTop) > EDGE_TOLERANCE_PX
