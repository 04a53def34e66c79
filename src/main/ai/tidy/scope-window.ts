// Counts the mail in each period that the user can choose.

import { listTimeOf } from '#main/mail/mailbox/lists/local-window.ts'
import { TIDY_SCOPES, type TidyScope, type TidyScopeCount } from '#shared/mail/tidy.ts'
import type { EmailRow } from '#shared/types/email.ts'

/** The greatest number of messages in one plan or count. */
export const TIDY_WINDOW_MAX = 1000

/** Returns the beginning of a period in local time, in milliseconds since the epoch. A week begins on Monday. */
export const tidyWindowStart = (scope: TidyScope, now: number): number => {
  const today = new Date(now)
  const [year, month, day] = [today.getFullYear(), today.getMonth(), today.getDate()]
  switch (scope) {
    case 'today':
      return new Date(year, month, day).getTime()
    case 'week':
      return new Date(year, month, day - ((today.getDay() + 6) % 7)).getTime()
    case 'month':
      return new Date(year, month, 1).getTime()
    case 'year':
      return new Date(year, 0, 1).getTime()
  }
}

/** Returns the earliest beginning of all periods: in the first days of January the week may have begun in December. */
export const earliestWindowStart = (now: number): number =>
  Math.min(...TIDY_SCOPES.map(scope => tidyWindowStart(scope, now)))

/** `isCapped` means that older mail was left out, so a count that has reached the limit may be too low. */
export const countByScope = (
  emails: readonly EmailRow[],
  isCapped: boolean,
  now: number,
): readonly TidyScopeCount[] =>
  TIDY_SCOPES.map(scope => {
    const start = tidyWindowStart(scope, now)
    const count = emails.filter(email => listTimeOf(email) >= start).length
    return { scope, count, capped: isCapped && count >= TIDY_WINDOW_MAX }
  })
