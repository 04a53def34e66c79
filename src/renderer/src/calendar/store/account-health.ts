// Which mailboxes could not serve their calendars, as the server's last answers tell, and which warnings of that the
// user has seen or dismissed. A sign-out forgets all of it.

import { isPrimaryCalendarAlias } from '#shared/calendar/event-identity.ts'
import type { CalendarEntry } from '#shared/types/calendar-accounts.ts'
import type { CalendarReadIssue } from '#shared/types/calendar-event.ts'
import type { CalendarContext } from './context.ts'
import type { AccountReadFailure } from './state.ts'

type Failures = ReadonlyMap<string, AccountReadFailure>
type Roster = readonly Pick<CalendarEntry, 'id' | 'accountId' | 'isPrimary'>[]

/** Nothing that the user does would help. */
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
 * An answer says all about the accounts whose calendars were asked for, and an answer to a question without calendars
 * says all about every account. `roster` is the one from which the question was made.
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

/** Null also when only secondary calendars have failed. */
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
  /** Of an answer of the server: which calendars it could not read, of those that were asked for. */
  recordCalendarReadCoverage(
    issues: readonly CalendarReadIssue[],
    calendarIds: readonly string[] | undefined,
    roster: Roster,
  ): void {
    const { calendarAccountReadFailures, disabledAccountIds } = state
    // Nobody asks for the calendars of a mailbox that is switched off, so no answer would end its warning.
    const previous = new Map([...calendarAccountReadFailures].filter(([id]) => !disabledAccountIds.has(id)))
    state.calendarAccountReadFailures = foldCalendarReadCoverage(previous, issues, calendarIds, roster)
  },

  dismissCalendarHealthRow(rowKey: string): void {
    state.dismissedCalendarHealthRows = new Set(state.dismissedCalendarHealthRows).add(rowKey)
  },

  /** True only the first time. */
  markCalendarHealthRowShown(rowKey: string): boolean {
    if (internal.shownCalendarHealthRows.has(rowKey)) return false
    internal.shownCalendarHealthRows = new Set(internal.shownCalendarHealthRows).add(rowKey)
    return true
  },
})
