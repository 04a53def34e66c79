// Opens the next or previous message by shortcut.

import type { EmailRow } from '#shared/types/email.ts'
import type { createListPosition } from './list-position.ts'
import type { createOpenEmail } from './open-email.ts'
import type { Direction, WorkspaceContext } from './workspace-context.ts'

/** How many rows to load at the end of the list: enough to fill a screen. */
const ROWS_AT_THE_END = 100

type Context = WorkspaceContext<typeof createListPosition | typeof createOpenEmail>

export const createMessageNavigation = ({ store, fenceList, actions }: Context) => {
  const tryOpen = (target: EmailRow | undefined): boolean => {
    if (!target?.id) return false
    void actions.selectEmail(target, { source: 'keyboard' })
    return true
  }

  const tryAdvanceThreadMember = (direction: Direction): boolean =>
    tryOpen(actions.findNextInThread(direction))

  const tryAdvanceListRow = (direction: Direction): boolean => tryOpen(actions.findNextRow(direction))

  /** Loads the first or last rows of the list, if they are not among the loaded ones. */
  const showListEnd = async (direction: Direction): Promise<void> => {
    const { windowHeadGap, windowTotal, emails } = store
    if (direction < 0 && windowHeadGap > 0) await store.jumpToWindowTop()
    if (direction > 0 && windowHeadGap + emails.length < windowTotal)
      await store.jumpToWindowIndex(Math.max(0, windowTotal - ROWS_AT_THE_END))
  }

  return {
    tryAdvanceListRow,

    /** Opens the first row, or the last. */
    async jumpToListEnd(direction: Direction): Promise<void> {
      const isSameList = fenceList()
      const { selectedEmailId } = store
      await showListEnd(direction)
      if (isSameList() && store.selectedEmailId === selectedEmailId)
        tryOpen(actions.navigableRows.value.at(direction < 0 ? 0 : -1))
    },

    navigateThreadMessage: (direction: Direction): void => void tryAdvanceThreadMember(direction),
    advanceMessage(direction: Direction): void {
      if (!tryAdvanceThreadMember(direction)) tryAdvanceListRow(direction)
    },
  }
}
