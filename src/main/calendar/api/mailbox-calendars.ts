// Reads the calendars that IMAP providers keep beside the mail. The backend reads them with the account's own login.
// They are shown like those of Gmail and Outlook, but cannot be changed.

import { isRecent } from '#main/foundation/clock.ts'
import { unlessAborted } from '#main/foundation/unless-aborted.ts'
import { calendarTimeMs, inFetchWindow } from '#shared/calendar/event-time.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, idText, type WireRecord, wireList } from '#shared/read-fields.ts'
import type { Account } from '#shared/types/account.ts'
import type { CalendarAccount, CalendarSubscription } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import type { ImapSmtpPreset } from '#shared/types/imap-setup.ts'
import { parseCalendarAccount } from './account-parser.ts'
import { ImapCalendarSessionChangedError } from './errors.ts'
import { parseCalendarEvent } from './event-parser.ts'
import {
  IMAP_CALENDAR_EVENT_PREFIX,
  type ImapCalendars,
  type ImapCalendarWindow,
  isLoginOfMailbox,
} from './imap-calendars.ts'
import { type CalendarApi, readAnswer } from './transport.ts'

type SnapshotRequest = Readonly<{ cursor: null; window_days_past: number; window_days_future: number }>

type Mailbox = Pick<Account, 'id' | 'email' | 'isConnected' | 'needsReauth' | 'imapSmtpProfile'>

export type ImapCalendarReaderOptions = Readonly<{
  /** The accounts of the signed-in user, as they are now. */
  accounts: () => readonly Mailbox[]
  /** Resolves when the accounts are known. Right after a start the list is old or empty. */
  waitForAccounts?: () => Promise<void>
  presets: () => Promise<readonly Pick<ImapSmtpPreset, 'profile' | 'calendar'>[]>
  sources?: () => Promise<readonly Pick<CalendarSubscription, 'kind' | 'host' | 'username'>[]>
  /** Reads the account's calendars or, with a request, its events. */
  read: (accountId: string, request?: SnapshotRequest, signal?: AbortSignal) => Promise<WireRecord>
  /**
   * Called when the calendars are known again after a failure, during which nobody could tell whether there are any.
   */
  onRecovered?: () => void
  now?: () => number
}>

type Roster = Readonly<{ key: string; askedAt: number; accounts: Promise<readonly CalendarAccount[]> }>

const DAY_MS = 24 * 60 * 60 * 1000
const ROSTER_LIFETIME_MS = 60_000
const MAX_WINDOW_DAYS = 730

/** The server may have to ask the provider. */
const READ_TIMEOUT_MS = 60_000

export const mailboxCalendars = ({ transport }: CalendarApi) => ({
  async readImapCalendar(
    accountId: string,
    request?: SnapshotRequest,
    signal?: AbortSignal,
  ): Promise<WireRecord> {
    const action = 'readImapCalendar'
    const path = `/api/vu-zodar/mailbox/imap-smtp/accounts/${encodeURIComponent(accountId)}`
    const options = { timeout: READ_TIMEOUT_MS, ...(signal && { signal }) }
    const client = request
      ? await transport.post(action, `${path}/calendar/changes`, { body: request }, options)
      : await transport.get(action, `${path}/calendars`, {}, options)
    return readAnswer(client, action)
  },
})

/** Reads the calendars of the connected IMAP accounts. A read fails if the accounts change before it has ended. */
export class ImapCalendarReader implements ImapCalendars {
  readonly #options: ImapCalendarReaderOptions
  readonly #now: () => number
  #epoch = 0
  #knownAccounts: readonly CalendarAccount[] = []
  #roster: Roster | null = null
  #isMissed = false

  constructor(options: ImapCalendarReaderOptions) {
    this.#options = options
    this.#now = options.now ?? Date.now
  }

  /** Forgets everything, because somebody else has signed in, or because accounts or subscriptions have changed. */
  reset(): void {
    this.#epoch++
    this.#roster = null
    this.#knownAccounts = []
    this.#isMissed = false
  }

  connectedAccountIds(): readonly string[] {
    return this.#mailboxes().map(({ id }) => id)
  }

  cachedAccounts(): readonly CalendarAccount[] {
    const connected = this.connectedAccountIds()
    return this.#knownAccounts.filter(({ id }) => connected.includes(id))
  }

  async accounts(): Promise<readonly CalendarAccount[]> {
    await this.#options.waitForAccounts?.()
    const mailboxes = this.#mailboxes()
    if (mailboxes.length === 0) return []
    const key = rosterKey(mailboxes)
    const askedAt = this.#now()
    if (this.#roster?.key === key && isRecent(this.#roster.askedAt, askedAt, ROSTER_LIFETIME_MS))
      return this.#roster.accounts

    const accounts = this.#readRoster(mailboxes, key)
    const roster = { key, askedAt, accounts }
    this.#roster = roster
    try {
      const found = await accounts
      if (this.#isMissed) this.#options.onRecovered?.()
      this.#isMissed = false
      return found
    } catch (error) {
      if (this.#roster === roster) this.#roster = null
      if (this.#knownAccounts.length === 0) this.#isMissed = true
      throw error
    }
  }

  async events(
    window: ImapCalendarWindow,
    signal?: AbortSignal,
    accountIds?: ReadonlySet<string>,
  ): Promise<readonly CalendarEvent[]> {
    signal?.throwIfAborted()
    const epoch = this.#epoch
    // A provider can take a minute to list its calendars. When the user leaves a week, its read must not hold up the
    // next one.
    const roster = await unlessAborted(this.accounts(), signal)
    this.#requireEpoch(epoch)
    const calendarIds = window.calendarIds?.length ? new Set(window.calendarIds) : null
    const wanted = roster.filter(
      ({ id, calendars }) =>
        (accountIds?.has(id) ?? true) && (!calendarIds || calendars.some(({ id }) => calendarIds.has(id))),
    )
    if (wanted.length === 0) return []

    const request = this.#snapshotRequest(window)
    const snapshots = await Promise.allSettled(
      wanted.map(async account => {
        const answer = await this.#options.read(account.id, request, signal)
        return eventsOf(answer, account, calendarIds)
      }),
    )
    // Checked before the failures: an account that was removed meanwhile can no longer be read.
    this.#requireEpoch(epoch)
    const connected = this.connectedAccountIds()
    if (wanted.some(({ id }) => !connected.includes(id))) throw new ImapCalendarSessionChangedError()
    return snapshots.flatMap(unwrapSettled).filter(isWithin(window))
  }

  #mailboxes(): readonly Mailbox[] {
    return this.#options
      .accounts()
      .filter(({ id, isConnected, needsReauth }) => isImapAccountId(id) && isConnected && !needsReauth)
  }

  async #readRoster(mailboxes: readonly Mailbox[], key: string): Promise<readonly CalendarAccount[]> {
    const epoch = this.#epoch
    const { presets, sources = async () => [], read } = this.#options
    const [knownPresets, subscriptions] = await Promise.all([presets(), sources()])
    this.#requireEpoch(epoch)

    const hasOwnCalendar = ({ email, imapSmtpProfile }: Mailbox): boolean => {
      const calendar = knownPresets.find(({ profile }) => profile === imapSmtpProfile)?.calendar
      if (calendar?.protocol !== 'caldav') return false
      // The calendar is shown as that subscription, because only there it can be changed.
      const isSubscribed = subscriptions.some(
        ({ kind, host, username }) =>
          kind === 'caldav' &&
          host.toLowerCase() === calendar.host.toLowerCase() &&
          isLoginOfMailbox(username, email),
      )
      return !isSubscribed
    }
    const answers = await Promise.allSettled(
      mailboxes
        .filter(hasOwnCalendar)
        .map(async mailbox => calendarAccountOf(mailbox, await read(mailbox.id))),
    )
    if (epoch !== this.#epoch || rosterKey(this.#mailboxes()) !== key)
      throw new ImapCalendarSessionChangedError()
    const accounts = answers.map(unwrapSettled)
    this.#knownAccounts = accounts.flatMap(account => (account?.calendars.length ? account : []))
    return this.#knownAccounts
  }

  #snapshotRequest({ start, end }: ImapCalendarWindow): SnapshotRequest {
    const now = this.#now()
    const past = Math.max(0, Math.ceil((now - Date.parse(start)) / DAY_MS))
    const future = Math.max(0, Math.ceil((Date.parse(end) - now) / DAY_MS))
    if (!(past <= MAX_WINDOW_DAYS && future <= MAX_WINDOW_DAYS))
      throw new Error('Mailbox calendar window exceeds the supported two-year range')
    return { cursor: null, window_days_past: past, window_days_future: future }
  }

  #requireEpoch(epoch: number): void {
    if (epoch !== this.#epoch) throw new ImapCalendarSessionChangedError()
  }
}

const unwrapSettled = <Value>(settled: PromiseSettledResult<Value>): Value => {
  if (settled.status === 'rejected') throw settled.reason
  return settled.value
}

const rosterKey = (mailboxes: readonly Mailbox[]): string =>
  JSON.stringify(mailboxes.map(({ id, imapSmtpProfile }) => [id, imapSmtpProfile]))

const calendarAccountOf = ({ id, email }: Mailbox, { calendars }: WireRecord): CalendarAccount | null =>
  parseCalendarAccount({
    id,
    email,
    display_name: email,
    platform: 'caldav',
    calendars: wireList(calendars)
      .filter(isRecord)
      .filter(calendar => calendar.supports_events !== false)
      .map((calendar, index) => ({
        ...calendar,
        account_id: id,
        platform: 'caldav',
        is_primary: index === 0,
        can_edit: false,
        is_owner: false,
      })),
  })

const eventsOf = (
  { events, incremental }: WireRecord,
  { id: accountId, email }: CalendarAccount,
  calendarIds: ReadonlySet<string> | null,
): readonly CalendarEvent[] => {
  if (!Array.isArray(events) || incremental === true) throw new Error('Incomplete mailbox calendar snapshot')
  return events.flatMap(row => {
    const id = isRecord(row) && filledText(row.id)
    if (!id || (calendarIds && !calendarIds.has(idText(row.calendar_id)))) return []
    const event = parseCalendarEvent({
      ...row,
      id: syntheticId(accountId, idText(row.calendar_id), id),
      account_id: accountId,
      account_email: email,
      platform: 'caldav',
      read_only: true,
    })
    return event ?? []
  })
}

const syntheticId = (...parts: readonly string[]): string =>
  IMAP_CALENDAR_EVENT_PREFIX + Buffer.from(JSON.stringify(parts)).toString('base64url')

/** Selects the events that overlap the window, and whole days that lie in it. */
const isWithin = (window: ImapCalendarWindow): ((event: CalendarEvent) => boolean) => {
  const isOwned = inFetchWindow(window)
  const [fromMs, toMs] = [Date.parse(window.start), Date.parse(window.end)]
  const instantOf = (time: string): number => calendarTimeMs(time, window.timezone) ?? Number.NaN
  return event => (instantOf(event.endTime) > fromMs && instantOf(event.startTime) < toMs) || isOwned(event)
}
