// Finds the e-mail that brought the notes of a meeting, among the messages stored on this device.

import type { EmailRow } from '#shared/types/email.ts'
import type { MailSearch } from '#shared/types/mail-search.ts'
import type { CalendarMeetingNote } from '#shared/types/meeting-notes.ts'
import type { OpenEmailRequest } from '#shared/types/window-start.ts'

type Hit = Pick<EmailRow, 'id' | 'accountId' | 'subject' | 'date' | 'isDraft'>

const HOUR_MS = 3_600_000
/** The e-mail can arrive late, but hardly before the notes were created. */
const FALLBACK_WINDOW_MS = 6 * HOUR_MS
const TOLERANCE_MS = HOUR_MS

const recapEmailSubject = (title: string): string => `Meeting notes: ${title}`

/**
 * A received message that matches the id wins at once. Otherwise the exact subject decides, and
 * among several the one nearest to the creation of the notes.
 */
export const findMeetingNotesEmail = async (
  { taskId, title, createdAt }: Pick<CalendarMeetingNote, 'taskId' | 'title' | 'createdAt'>,
  search: (search: MailSearch) => Promise<readonly Hit[]>,
): Promise<OpenEmailRequest | null> => {
  const byId = await search({ query: taskId, limit: 5 })
  const named = byId.find(isReceived)
  if (named) return _toRef(named)

  const subject = recapEmailSubject(title)
  // A missing date becomes an empty string, which parses to NaN and so counts as undated.
  const createdMs = Date.parse(createdAt ?? '')
  const isDated = !Number.isNaN(createdMs)
  const [firstMs, lastMs] = [createdMs - TOLERANCE_MS, createdMs + FALLBACK_WINDOW_MS]
  // The limits are built only for dated notes, because `toISOString` throws on an invalid date.
  const bySubject = await search({
    query: subject,
    limit: 10,
    ...(isDated && { beforeDate: new Date(lastMs).toISOString(), filters: { sinceMs: firstMs } }),
  })
  const distanceOf = ({ date }: Hit): number => {
    const distance = Math.abs(Date.parse(date) - (isDated ? createdMs : Date.now()))
    // NaN would make the sort order unreliable, so unreadable dates count as farthest away.
    return Number.isNaN(distance) ? Number.MAX_VALUE : distance
  }
  // Comparisons with NaN are false, which drops messages without a readable date when the notes
  // have one.
  const isInTime = ({ date }: Hit): boolean => firstMs <= Date.parse(date) && Date.parse(date) <= lastMs
  // The search may match loosely, so the subject is compared exactly. The sort is stable: ties
  // keep the search order.
  const [nearest] = bySubject
    .filter(hit => hit.subject === subject && isReceived(hit) && (!isDated || isInTime(hit)))
    .toSorted((one, other) => distanceOf(one) - distanceOf(other))
  return nearest ? _toRef(nearest) : null
}

/** Excludes drafts: the user's own draft can quote the notes. */
const isReceived = ({ id, accountId, isDraft }: Hit): boolean => id !== '' && accountId !== '' && !isDraft

const _toRef = ({ id: emailId, accountId }: Hit): OpenEmailRequest => ({ emailId, accountId })
