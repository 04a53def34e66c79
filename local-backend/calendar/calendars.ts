// The sample user's calendars and all of their events, in memory. Includes the calendars of servers to which
// the user can subscribe.

import { isPrimaryCalendarAlias } from '#shared/calendar/event-identity.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import { sendAsOf } from '../mail/account-record.ts'
import { missingPermissions } from '../mail/accounts.ts'
import type { Mailbox } from '../mail/mailbox.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import type { UserStore } from '../store/user-store.ts'
import { calendarRefusal } from './calendar-refusal.ts'
import { eventIdOf } from './event-ids.ts'
import type { MeetingNote } from './meeting-note.ts'
import { findOccurrence, wholeEvent } from './occurrences.ts'
import type { CalendarOwner, CalendarRecord, Occurrence, StoredEvent } from './records.ts'

/** What every operation on calendars gets. */
export type CalendarContext = Readonly<{ store: UserStore; calendars: Calendars }>

export const PLATFORMS = {
  gmail: 'google',
  outlook: 'outlook',
  imap: 'caldav',
  caldav: 'caldav',
  ics: 'ics',
} as const

const PRIMARY_COLORS: Readonly<Record<string, string>> = { gmail: '#3f51b5', outlook: '#039be5' }
const GREY = '#616161'

export class Calendars {
  /** Maps a draft to the event that was created from it, and to the content of that request. */
  readonly drafts = new Map<string, Readonly<{ eventId: string; content: string }>>()
  /** New times that the user has proposed to organisers, as the calendar API sends them. */
  readonly proposals: Readonly<{ event_id: string; proposed_start: string } & Record<string, unknown>>[] = []
  /**
   * Ids of dates that the agent's home shows for the invitation to a whole series. An answer to one counts
   * for the series.
   */
  readonly invitedSeries = new Set<string>()
  /** Notes of meetings by the id of the event, or of the date if the event repeats. */
  readonly notes = new Map<string, MeetingNote>()
  readonly #store: UserStore
  readonly #events = new Map<string, StoredEvent>()
  readonly #lists = new Map<string, CalendarRecord[]>()
  readonly #sources = new Map<string, CalendarOwner>()
  readonly #subscribed = new Set<string>()
  readonly #listeners: (() => void)[] = []

  constructor(store: UserStore) {
    this.#store = store
  }

  /** The mailboxes whose calendars the user allows us to read. */
  get mailboxes(): readonly Mailbox[] {
    const missing = this.#store.of(missingPermissions)
    return this.#store
      .of(mailboxes)
      .all.filter(
        ({ provider, accountId }) => provider !== 'imap' && !missing.get(accountId)?.includes('calendar'),
      )
  }

  /** Everything that has calendars which the user sees: mailboxes and subscribed sources. */
  get owners(): readonly CalendarOwner[] {
    return [
      ...this.mailboxes,
      ...[...this.#sources.values()].filter(({ accountId }) => this.#subscribed.has(accountId)),
    ]
  }

  /** Adds a source with its calendars. The user sees them only after `setSubscribed`. */
  addSource(
    source: CalendarOwner,
    calendars: readonly Omit<CalendarRecord, 'accountId' | 'isPrimary'>[],
  ): void {
    const { accountId } = source
    this.#sources.set(accountId, source)
    this.#lists.set(
      accountId,
      calendars.map(calendar => ({ ...calendar, accountId, isPrimary: false })),
    )
  }

  setSubscribed(accountId: string, isSubscribed: boolean): void {
    if (isSubscribed) this.#subscribed.add(accountId)
    else this.#subscribed.delete(accountId)
  }

  /** Returns the mailbox with this address, or the platform's first one when no address is given. */
  mailboxAt(platform: string, address?: string | null): Mailbox {
    const mailbox = this.mailboxes.find(
      ({ provider, owner }) =>
        PLATFORMS[provider] === platform && (!address || sameEmail(owner.address, address)),
    )
    if (!mailbox) throw calendarRefusal(404, 'account_unresolved', 'This calendar account is not connected')
    return mailbox
  }

  /** Returns the owner of a calendar. CalDAV calendars are found by their ids alone. */
  ownerAt(platform: string, calendarId: string, address?: string | null): CalendarOwner {
    const source = this.owners.find(
      owner =>
        this.#sources.has(owner.accountId) &&
        owner.provider === platform &&
        this.findCalendar(owner, calendarId) !== undefined,
    )
    return source ?? this.mailboxAt(platform, address)
  }

  /** Returns the owner of an existing event. */
  ownerOf(event: Pick<StoredEvent, 'accountId'>): CalendarOwner {
    return this.#sources.get(event.accountId) ?? this.mailboxOf(event)
  }

  /** Returns the mailbox to which an event belongs, to send or read mail about it. */
  mailboxOf({ accountId }: Pick<StoredEvent, 'accountId'>): Mailbox {
    const mailbox = this.#store.of(mailboxes).known.find(candidate => candidate.accountId === accountId)
    if (!mailbox) throw new Error(`The events of ${accountId} have no mailbox`)
    return mailbox
  }

  /** Lists the calendars of an owner, the main one first. */
  listOf({ accountId, provider, owner }: CalendarOwner): readonly CalendarRecord[] {
    const known = this.#lists.get(accountId)
    if (known) return known
    const primary: CalendarRecord = {
      id: owner.address,
      accountId,
      name: provider === 'gmail' ? owner.name : 'Calendar',
      color: PRIMARY_COLORS[provider] ?? GREY,
      isPrimary: true,
      access: 'owner',
      isSelected: true,
    }
    this.#lists.set(accountId, [primary])
    return [primary]
  }

  addCalendar(mailbox: Mailbox, calendar: Omit<CalendarRecord, 'accountId' | 'isPrimary'>): void {
    const { accountId } = mailbox
    this.#lists.set(accountId, [...this.listOf(mailbox), { ...calendar, accountId, isPrimary: false }])
  }

  change(calendar: CalendarRecord, changes: Partial<Pick<CalendarRecord, 'color' | 'isSelected'>>): void {
    const list = this.#lists.get(calendar.accountId) ?? []
    this.#lists.set(
      calendar.accountId,
      list.map(entry => (entry.id === calendar.id ? { ...entry, ...changes } : entry)),
    )
  }

  /** Finds a calendar by its id, or the main one by the name that providers use for it. */
  findCalendar(owner: CalendarOwner, calendarId: string): CalendarRecord | undefined {
    const list = this.listOf(owner)
    return isPrimaryCalendarAlias(calendarId) ? list[0] : list.find(({ id }) => id === calendarId)
  }

  calendarOf(event: Pick<StoredEvent, 'accountId' | 'calendarId'>): CalendarRecord {
    const calendar = this.findCalendar(this.ownerOf(event), event.calendarId)
    if (!calendar) throw calendarRefusal(404, 'not_found', 'There is no such calendar')
    return calendar
  }

  /** The events that the user sees: those of connected accounts and of the selected calendars of sources. */
  get events(): readonly StoredEvent[] {
    const accountIds = new Set(this.owners.map(({ accountId }) => accountId))
    return [...this.#events.values()].filter(
      event =>
        accountIds.has(event.accountId) &&
        (!this.#sources.has(event.accountId) || this.calendarOf(event).isSelected),
    )
  }

  eventsOf(accountId: string): readonly StoredEvent[] {
    return [...this.#events.values()].filter(event => event.accountId === accountId)
  }

  /** Finds an event or one date of a series. The id of a date is the series' id followed by its time. */
  find(id: string): Occurrence | undefined {
    const occurrence = this.findStored(id)
    return this.owners.some(({ accountId }) => accountId === occurrence?.event.accountId)
      ? occurrence
      : undefined
  }

  /** Like `find`, but includes accounts that are not connected. For what a provider does by itself. */
  findStored(id: string): Occurrence | undefined {
    const [eventId = '', clockDigits] = id.split('_')
    const event = this.#events.get(eventId)
    return event && clockDigits ? findOccurrence(event, clockDigits) : event && wholeEvent(event)
  }

  /** Returns an event or throws. A request names the platform, and finds only what the user sees. */
  get(id: string, platform?: string): Occurrence {
    const occurrence = platform === undefined ? this.findStored(id) : this.find(id)
    if (!occurrence || (platform && PLATFORMS[this.ownerOf(occurrence.event).provider] !== platform))
      throw calendarRefusal(404, 'event_not_found', 'Event not found')
    return occurrence
  }

  findMeeting(accountId: string, uid: string): StoredEvent | undefined {
    return this.#events.get(eventIdOf(accountId, uid))
  }

  put(event: StoredEvent): void {
    this.#events.set(event.id, event)
    for (const listener of this.#listeners) listener()
  }

  remove(eventId: string): void {
    this.#events.delete(eventId)
    for (const listener of this.#listeners) listener()
  }

  /** Registers a listener for every change of events. */
  onChange(listener: () => void): void {
    this.#listeners.push(listener)
  }

  /** Whether an address belongs to the account of an event. */
  isOwn({ accountId }: Pick<StoredEvent, 'accountId'>, address: string): boolean {
    const source = this.#sources.get(accountId)
    if (source) return sameEmail(source.owner.address, address)
    const { provider, owner } = this.mailboxOf({ accountId })
    return sendAsOf({ accountId, provider, address: owner.address }).some(own =>
      sameEmail(own.address, address),
    )
  }
}
