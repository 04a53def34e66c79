// The colours of whole calendars, and what colours can be changed at all.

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

  const showCalendarColour = (accountId: string, calendarId: string, color: string): void => {
    const isPrimary =
      isPrimaryCalendarAlias(calendarId) ||
      state.providerCalendars.some(
        entry => entry.accountId === accountId && entry.id === calendarId && entry.isPrimary,
      )
    state.calendarAccounts = state.calendarAccounts.map(account => {
      if (account.id !== accountId) return account
      const calendars = account.calendars.map(entry => {
        const isMeant =
          entry.id === calendarId || (isPrimary && entry.isPrimary && isPrimaryCalendarAlias(entry.id))
        return isMeant ? { ...entry, color } : entry
      })
      return { ...account, calendars }
    })
    state.providerCalendars = state.providerCalendars.map(entry => {
      const isMeant = entry.id === calendarId || (isPrimary && entry.isPrimary)
      return entry.accountId === accountId && isMeant ? { ...entry, color } : entry
    })
    actions.showPendingChanges()
  }

  return {
    /** Of the main calendar unless one is named. */
    calendarColorCapability(accountId: string, calendarId?: string): ColorCapability['status'] {
      const account = actions.calendarAccountFor(accountId)
      const calendar = calendarId
        ? actions.calendarEntryFor(accountId, calendarId)
        : actions.primaryCalendarEntryFor(accountId)
      if (!account || calendar?.isOwner === false) return 'not_supported'
      return account.colorWriteCapability?.status ?? 'not_supported'
    },

    eventColorCapability: (accountId: string): ColorCapability['status'] =>
      actions.calendarAccountFor(accountId)?.eventColorCapability?.status ?? 'not_supported',

    async setCalendarColor({ accountId, calendarId, color }: CalendarColorChange): Promise<ColorWriteResult> {
      const isSameUser = user.fence()
      const answer = await callMain(main =>
        main.calendar?.updateCalendarColor({ accountId, calendarId, color }),
      )
      if (!answer.success) return { status: 'error', message: answer.error.message }
      // A provider may take the nearest colour that it knows.
      const { status, color: taken = color } = answer.data
      if (status === 'ok' && isSameUser()) {
        showCalendarColour(accountId, calendarId, taken)
        actions.repeatRunningReads()
      }
      return answer.data
    },

    /** Empty also when they could not be read; the next call then asks again. */
    async loadOutlookCategories(accountEmail: string): Promise<readonly OutlookCategory[]> {
      const known = state.outlookCategories[accountEmail]
      if (known) return known
      const isSameUser = user.fence()
      const answer = await callMain(main => main.calendar?.listOutlookCategories(accountEmail))
      if (!answer.success || !isSameUser()) return []
      state.outlookCategories = { ...state.outlookCategories, [accountEmail]: answer.data }
      return answer.data
    },
  }
}
