// Selects the calendars that are fetched in the background. Hidden ones are among them, so that their events are there
// as soon as the user shows them.

import { isRecent } from '#main/foundation/clock.ts'
import { isPrimaryCalendarAlias } from '#shared/calendar/event-identity.ts'
import type { CalendarEntry } from '#shared/types/calendar-accounts.ts'
import type { CalendarEventListParams, CalendarScope } from '#shared/types/calendar-event.ts'
import type { Log } from '#shared/types/log.ts'

/** Empty for all calendars. */
export type BackgroundCalendars = Pick<CalendarEventListParams, 'calendarIds' | 'calendarScopes'>

const _BG_ROSTER_TTL_MS = 10 * 60 * 1000
const _BG_FANOUT_CAP_PER_ACCOUNT = 15

type Roster = Readonly<{ calendars: BackgroundCalendars; takenAt: number }>

type Collaborators = Readonly<{
  listCalendars: () => Promise<readonly CalendarEntry[]>
  /** Called with all calendars of the accounts whose providers have just listed them. */
  onListed: (calendars: readonly CalendarScope[]) => Promise<void>
  now: () => number
  log: Log
}>

export class BackgroundRoster {
  readonly #collaborators: Collaborators
  #latest: Roster | undefined
  #generation = 0

  constructor(collaborators: Collaborators) {
    this.#collaborators = collaborators
  }

  forget(): void {
    this.#latest = undefined
    this.#generation++
  }

  /**
   * Returns the selected calendars. If the list cannot be read, that is all of them, and the result is remembered like
   * any other.
   */
  async read(): Promise<BackgroundCalendars> {
    const { listCalendars, onListed, log, now } = this.#collaborators
    const takenAt = now()
    if (this.#latest && isRecent(this.#latest.takenAt, takenAt, _BG_ROSTER_TTL_MS))
      return this.#latest.calendars
    const generation = this.#generation
    let calendars: BackgroundCalendars = {}
    try {
      const entries = await listCalendars()
      calendars = chooseCalendars(entries)
      if (generation === this.#generation) await onListed(selectListedNow(entries))
    } catch (error) {
      log.warn('bg_roster_fetch_failed', { reason: error })
    }
    if (generation === this.#generation) this.#latest = { calendars, takenAt }
    return calendars
  }
}

/**
 * Selects the calendars of accounts whose provider has just listed them, and whose events carry the same ids as the
 * list.
 */
const selectListedNow = (entries: readonly CalendarEntry[]): readonly CalendarScope[] =>
  [...Map.groupBy(entries, ({ accountId }) => accountId).values()]
    .filter(ofAccount =>
      ofAccount.every(
        ({ id, enumerationStatus }) => enumerationStatus === 'provider' && !isPrimaryCalendarAlias(id),
      ),
    )
    .flatMap(ofAccount => ofAccount.map(({ accountId, id }) => ({ accountId, calendarId: id })))

/** Selects all calendars when the list contains an alias, because events may carry the calendar's other id. */
const chooseCalendars = (entries: readonly CalendarEntry[]): BackgroundCalendars => {
  if (entries.length === 0 || entries.some(({ id }) => isPrimaryCalendarAlias(id))) return {}
  const byAccount = Map.groupBy(entries, ({ accountId }) => accountId)
  const chosen = [...byAccount.values()].flatMap(ofAccount =>
    ofAccount
      .toSorted((one, other) => Number(other.isPrimary) - Number(one.isPrimary))
      .slice(0, _BG_FANOUT_CAP_PER_ACCOUNT),
  )
  return {
    calendarIds: [...new Set(chosen.map(({ id }) => id))],
    calendarScopes: chosen.map(({ accountId, id }) => ({ accountId, calendarId: id })),
  }
}
