// Records which mailboxes could not provide their calendars, as the server's last answers tell, and which of those
// warnings the user has seen or dismissed. A sign-out forgets all of it.

import { isPrimaryCalendarAlias } from '#shared/calendar/event-identity.ts'
import type { CalendarEntry } from '#shared/types/calendar-accounts.ts'
import type { CalendarReadIssue } from '#shared/types/calendar-event.ts'
import type { CalendarContext } from './context.ts'
import type { AccountReadFailure } from './state.ts'

type Failures = ReadonlyMap<string, AccountReadFailure>
type Roster = readonly Pick<CalendarEntry, 'id' | 'accountId' | 'isPrimary'>[]

/** Failures that the user can do nothing about, so no warning shows. */
const NON_ACTIONABLE_REASONS: ReadonlySet<string> = new Set([
  'cached_projection',
  'calendar_limit',
  'event_limit',
  'page_limit',
  'pagination_unknown',
  'event_conversion_failed',
])

const NO_FAILURE: AccountReadFailure = { reauth: false, accountWide: false, calendarIds: [] }

/**
 * Combines earlier failures with those of a new answer. The answer replaces everything known about the accounts whose
 * calendars were asked for, or about all accounts when no calendars were named. `roster` is the list of calendars from
 * which the request was made.
 */
export const foldCalendarReadCoverage = (
  previous: Failures,
  issues: readonly CalendarReadIssue[],
  calendarIds: readonly string[] | undefined,
  roster: Roster,
): Failures => {
  const covered = new Set(
    roster.filter(({ id }) => calendarIds?.includes(id)).map(({ accountId }) => accountId),
  )
  const failures = new Map(calendarIds && [...previous].filter(([accountId]) => !covered.has(accountId)))
  for (const issue of issues)
    if (issue.accountId && !NON_ACTIONABLE_REASONS.has(issue.reason))
      failures.set(issue.accountId, withIssue(failures.get(issue.accountId) ?? NO_FAILURE, issue))
  return failures
}

const withIssue = (
  failure: AccountReadFailure,
  { reason, calendarId }: CalendarReadIssue,
): AccountReadFailure => {
  if (reason === 'reauth_required') return { ...failure, reauth: true }
  if (!calendarId || isPrimaryCalendarAlias(calendarId)) return { ...failure, accountWide: true }
  return { ...failure, calendarIds: [...new Set([...failure.calendarIds, calendarId])] }
}

/** Which warning an account needs. Null when nothing failed, or only secondary calendars did. */
export const calendarAccountHealthKind = (
  failure: AccountReadFailure | undefined,
  roster: Roster,
): 'reauth' | 'unavailable' | null => {
  if (!failure) return null
  if (failure.reauth) return 'reauth'
  const lacksPrimary = roster.some(({ id, isPrimary }) => isPrimary && failure.calendarIds.includes(id))
  return failure.accountWide || lacksPrimary ? 'unavailable' : null
}

export const accountHealth = ({ state, internal }: Pick<CalendarContext, 'state' | 'internal'>) => ({
  /** Records which of the requested calendars the server could not read. */
  recordCalendarReadCoverage(
    issues: readonly CalendarReadIssue[],
    calendarIds: readonly string[] | undefined,
    roster: Roster,
  ): void {
    const { calendarAccountReadFailures, disabledAccountIds } = state
    // The calendars of a disabled mailbox are no longer requested, so no answer would ever end its warning.
    const previous = new Map([...calendarAccountReadFailures].filter(([id]) => !disabledAccountIds.has(id)))
    state.calendarAccountReadFailures = foldCalendarReadCoverage(previous, issues, calendarIds, roster)
  },

  dismissCalendarHealthRow(rowKey: string): void {
    state.dismissedCalendarHealthRows = new Set(state.dismissedCalendarHealthRows).add(rowKey)
  },

  /** Returns true only the first time a warning is shown. */
  markCalendarHealthRowShown(rowKey: string): boolean {
    if (internal.shownCalendarHealthRows.has(rowKey)) return false
    internal.shownCalendarHealthRows = new Set(internal.shownCalendarHealthRows).add(rowKey)
    return true
  },
})
