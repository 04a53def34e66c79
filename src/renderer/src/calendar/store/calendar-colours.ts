// Changes the colours of whole calendars, and tells where colours can be changed.

import { callMain } from '#renderer/core/bridge.ts'
import { isPrimaryCalendarAlias } from '#shared/calendar/event-identity.ts'
import type {
  CalendarColorChange,
  ColorCapability,
  ColorWriteResult,
} from '#shared/types/calendar-accounts.ts'
import type { OutlookCategory } from '#shared/types/calendar-event.ts'
import type { CalendarContext } from './context.ts'
import type { pendingChanges } from './pending-changes.ts'
import type { roster } from './roster.ts'

export const calendarColours = (store: CalendarContext<typeof roster | typeof pendingChanges>) => {
  const { user, state, actions } = store

  // Writes the colour into both lists that hold calendars, the nested one by account and the flat
  // one, so that they can't disagree. Arrays and changed entries are replaced, not mutated.
  const showCalendarColour = (accountId: string, calendarId: string, color: string): void => {
    // The main calendar may be named by an alias or by its own id. The flat list settles the
    // second case, and must be read before it is replaced below.
    const isPrimary =
      isPrimaryCalendarAlias(calendarId) ||
      state.providerCalendars.some(
        entry => entry.accountId === accountId && entry.id === calendarId && entry.isPrimary,
      )
    state.calendarAccounts = state.calendarAccounts.map(account => {
      if (account.id !== accountId) return account
      const calendars = account.calendars.map(entry => {
        // When the main calendar was named by its own id, this also finds an entry that is listed
        // under an alias.
        const isMatch =
          entry.id === calendarId || (isPrimary && entry.isPrimary && isPrimaryCalendarAlias(entry.id))
        return isMatch ? { ...entry, color } : entry
      })
      return { ...account, calendars }
    })
    state.providerCalendars = state.providerCalendars.map(entry => {
      // Here the primary flag alone is enough, because the account is compared in the next line.
      const isMatch = entry.id === calendarId || (isPrimary && entry.isPrimary)
      return entry.accountId === accountId && isMatch ? { ...entry, color } : entry
    })
    // Runs last, when both lists already hold the new colour.
    actions.showPendingChanges()
  }

  return {
    /** Whether the colour of a calendar can be changed; of the account's main calendar when none is named. */
    calendarColorCapability(accountId: string, calendarId?: string): ColorCapability['status'] {
      const account = actions.calendarAccountFor(accountId)
      const calendar = calendarId
        ? actions.calendarEntryFor(accountId, calendarId)
        : actions.primaryCalendarEntryFor(accountId)
      // Only an explicit false refuses; a calendar that isn't found, or whose ownership is
      // unknown, leaves the decision to the account.
      if (!account || calendar?.isOwner === false) return 'not_supported'
      return account.colorWriteCapability?.status ?? 'not_supported'
    },

    eventColorCapability: (accountId: string): ColorCapability['status'] =>
      actions.calendarAccountFor(accountId)?.eventColorCapability?.status ?? 'not_supported',

    async setCalendarColor({ accountId, calendarId, color }: CalendarColorChange): Promise<ColorWriteResult> {
      // Taken before the wait, so that an answer arriving after a change of user can't alter the
      // new user's lists. The caller still gets that answer.
      const isSameUser = user.fence()
      const answer = await callMain(main =>
        main.calendar?.updateCalendarColor({ accountId, calendarId, color }),
      )
      if (!answer.success) return { status: 'error', message: answer.error.message }
      // A provider may choose the nearest colour that it supports.
      const { status, color: taken = color } = answer.data
      // Any other status goes back to the caller with the lists unchanged, so there is nothing to
      // undo.
      if (status === 'ok' && isSameUser()) {
        showCalendarColour(accountId, calendarId, taken)
        // Reads still under way may have been asked before the change and could bring back the old
        // colour.
        actions.repeatRunningReads()
      }
      return answer.data
    },

    /**
     * The categories of an Outlook mailbox, each with a name and a colour. Empty when they could not be read; the next
     * call then tries again.
     */
    async loadOutlookCategories(accountEmail: string): Promise<readonly OutlookCategory[]> {
      const known = state.outlookCategories[accountEmail]
      // An empty list counts as known too, so a mailbox without categories is asked only once.
      if (known) return known
      const isSameUser = user.fence()
      const answer = await callMain(main => main.calendar?.listOutlookCategories(accountEmail))
      if (!answer.success || !isSameUser()) return []
      // Spreads the state as it is after the wait, which keeps categories of other mailboxes that
      // arrived meanwhile.
      state.outlookCategories = { ...state.outlookCategories, [accountEmail]: answer.data }
      return answer.data
    },
  }
}
