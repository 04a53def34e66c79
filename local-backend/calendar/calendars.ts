// What the sample user's calendars hold, in memory. Every event lies here, whoever has made it, also those of the servers
// to which the user may subscribe.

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

/** What the operations on calendars have in common. */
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
  /** By draft, the event that was made of it, and what was asked for then. */
  readonly drafts = new Map<string, Readonly<{ eventId: string; content: string }>>()
  /** Other times that the user has asked for, as the calendar API sends them. */
  readonly proposals: Readonly<{ event_id: string; proposed_start: string } & Record<string, unknown>>[] = []
  /** Dates that the agent's home shows for the invitation to their series, and so the user answers for all of it. */
  readonly invitedSeries = new Set<string>()
  /** By the id of the event, and of the date if it repeats. */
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

  /** Those whose calendars the user has opened to us. */
  get mailboxes(): readonly Mailbox[] {
    const missing = this.#store.of(missingPermissions)
    return this.#store
      .of(mailboxes)
      .all.filter(
        ({ provider, accountId }) => provider !== 'imap' && !missing.get(accountId)?.includes('calendar'),
      )
  }

  /** Everybody whose calendars the user sees. */
  get owners(): readonly CalendarOwner[] {
    return [
      ...this.mailboxes,
      ...[...this.#sources.values()].filter(({ accountId }) => this.#subscribed.has(accountId)),
    ]
  }

  /** Its calendars are there from now on, but are the user's only while `setSubscribed` says so. */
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

  /** The first one of the platform without an address. */
  mailboxAt(platform: string, address?: string | null): Mailbox {
    const mailbox = this.mailboxes.find(
      ({ provider, owner }) =>
        PLATFORMS[provider] === platform && (!address || sameEmail(owner.address, address)),
    )
    if (!mailbox) throw calendarRefusal(404, 'account_unresolved', 'This calendar account is not connected')
    return mailbox
  }

  /** CalDAV calendars are known by their ids alone. */
  ownerAt(platform: string, calendarId: string, address?: string | null): CalendarOwner {
    const source = this.owners.find(
      owner =>
        this.#sources.has(owner.accountId) &&
        owner.provider === platform &&
        this.findCalendar(owner, calendarId) !== undefined,
    )
    return source ?? this.mailboxAt(platform, address)
  }

  /** Of an event that was found here. */
  ownerOf(event: Pick<StoredEvent, 'accountId'>): CalendarOwner {
    return this.#sources.get(event.accountId) ?? this.mailboxOf(event)
  }

  /** For what has to do with mail. */
  mailboxOf({ accountId }: Pick<StoredEvent, 'accountId'>): Mailbox {
    const mailbox = this.#store.of(mailboxes).known.find(candidate => candidate.accountId === accountId)
    if (!mailbox) throw new Error(`The events of ${accountId} belong to nobody`)
    return mailbox
  }

  /** The main one first. */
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

  /** Also by the name that the providers have for every main calendar. */
  findCalendar(owner: CalendarOwner, calendarId: string): CalendarRecord | undefined {
    const list = this.listOf(owner)
    return isPrimaryCalendarAlias(calendarId) ? list[0] : list.find(({ id }) => id === calendarId)
  }

  calendarOf(event: Pick<StoredEvent, 'accountId' | 'calendarId'>): CalendarRecord {
    const calendar = this.findCalendar(this.ownerOf(event), event.calendarId)
    if (!calendar) throw calendarRefusal(404, 'not_found', 'There is no such calendar')
    return calendar
  }

  /** Of the connected accounts, and of the sources what the user lets them show. */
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

  /** One date of a series has the id of the series, and its own time behind it. */
  find(id: string): Occurrence | undefined {
    const occurrence = this.findStored(id)
    return this.owners.some(({ accountId }) => accountId === occurrence?.event.accountId)
      ? occurrence
      : undefined
  }

  /** The same for what a provider does by itself, also while its account is not connected. */
  findStored(id: string): Occurrence | undefined {
    const [eventId = '', clockDigits] = id.split('_')
    const event = this.#events.get(eventId)
    return event && clockDigits ? findOccurrence(event, clockDigits) : event && wholeEvent(event)
  }

  /** A request names the platform, and gets only what the user sees. */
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

  /** Hears of every changed event, old and new. */
  onChange(listener: () => void): void {
    this.#listeners.push(listener)
  }

  /** Whether an address is one of the account's own. */
  isOwn({ accountId }: Pick<StoredEvent, 'accountId'>, address: string): boolean {
    const source = this.#sources.get(accountId)
    if (source) return sameEmail(source.owner.address, address)
    const { provider, owner } = this.mailboxOf({ accountId })
    return sendAsOf({ accountId, provider, address: owner.address }).some(own =>
      sameEmail(own.address, address),
    )
  }
}
