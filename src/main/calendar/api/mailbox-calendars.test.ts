/*
 * Runs ImapCalendarReader against a backend held in memory, with a clock that stands still until a
 * test moves it. `open` builds the reader on a mutable `world`, so a test changes mailboxes,
 * subscriptions or the time there and the reader's next call sees it. Reads that reach the backend
 * are logged in `world.requests`, and the length of that log tells a remembered answer from a new
 * one. Promises settled by hand hold a read open while something changes around it.
 */
import { expect, test } from 'vitest'
import type { CalendarSubscription } from '#shared/types/calendar-accounts.ts'
import { ImapCalendarSessionChangedError } from './errors.ts'
import { ImapCalendarReader, type ImapCalendarReaderOptions } from './mailbox-calendars.ts'

type Mailbox = ReturnType<ImapCalendarReaderOptions['accounts']>[number]
type Source = Pick<CalendarSubscription, 'kind' | 'host' | 'username'>

/**
 * Noon puts both ends of WEEK half a day off, so rounding up shows: 2.5 days back and 4.5 ahead
 * become a request for 3 and 5.
 */
const NOW = Date.parse('2027-03-03T12:00:00Z')
const DAY_MS = 24 * 60 * 60 * 1000
const daysFromNow = (days: number): string => new Date(NOW + days * DAY_MS).toISOString()
const WEEK = { start: '2027-03-01T00:00:00Z', end: '2027-03-08T00:00:00Z', timezone: 'Europe/Berlin' }

const mailbox = (name: string, more: Partial<Mailbox> = {}): Mailbox => ({
  id: `imap-${name}@home.example`,
  email: `${name}@home.example`,
  isConnected: true,
  needsReauth: false,
  imapSmtpProfile: 'icloud',
  ...more,
})

/**
 * A plain date such as "2027-03-07" has exactly ten characters and makes a whole-day event;
 * anything longer is sent as a time.
 */
const event = (id: string, start: string, end: string, calendar = 'home') => ({
  id,
  calendar_id: calendar,
  title: id,
  start: start.length > 10 ? { datetime: start, timezone: 'UTC' } : { date: start },
  end: end.length > 10 ? { datetime: end, timezone: 'UTC' } : { date: end },
})

const CALENDARS = {
  calendars: [{ id: 'home' }, { id: 'tasks', supports_events: false }, { id: 'garden', can_edit: true }],
}
/**
 * Night train starts before WEEK but ends six hours into it, so it belongs to the window. Next
 * month lies outside, and the row without an id has to be dropped.
 */
const EVENTS = {
  events: [
    event('Lesson', '2027-03-02T17:00:00Z', '2027-03-02T18:00:00Z'),
    event('Night train', '2027-02-28T20:00:00Z', '2027-03-01T06:00:00Z'),
    event('Holiday', '2027-03-07', '2027-03-08', 'garden'),
    event('Next month', '2027-04-02T17:00:00Z', '2027-04-02T18:00:00Z'),
    { title: 'No id' },
  ],
}

/** `read` answers instead of the backend. */
const open = (read: (accountId: string, wantsEvents: boolean) => object | Promise<object> = () => ({})) => {
  const world = {
    mailboxes: [mailbox('ann')],
    sources: [] as Source[],
    requests: [] as string[],
    now: NOW,
    known: Promise.resolve(),
    recoveries: 0,
  }
  const reader = new ImapCalendarReader({
    accounts: () => world.mailboxes,
    waitForAccounts: () => world.known,
    presets: async () => [
      { profile: 'icloud', calendar: { protocol: 'caldav', host: 'dav.home.example', port: 443 } },
      { profile: 'naver', calendar: null },
    ],
    sources: async () => world.sources,
    async read(accountId, request) {
      // Logged before `read` answers, so a request that fails or hangs counts too. A listing logs
      // the id alone, an event read adds the days back and ahead.
      world.requests.push(
        `${accountId}${request ? ` ${request.window_days_past} ${request.window_days_future}` : ''}`,
      )
      const usual = request ? EVENTS : CALENDARS
      // Spread last, so a test replaces just the fields it names and `{}` keeps the usual answer.
      return { ...usual, ...(await read(accountId, request !== undefined)) }
    },
    onRecovered: () => void world.recoveries++,
    now: () => world.now,
  })
  return { world, reader }
}

test('an account shows its calendars once, and nothing in them can be changed', async () => {
  const { world, reader } = open()
  const [ann, ben] = [mailbox('ann'), mailbox('ben')]
  const others = [
    mailbox('cy', { imapSmtpProfile: 'naver' }),
    mailbox('dee', { needsReauth: true }),
    { ...mailbox('eve'), id: 'gmail-eve@home.example' },
  ]
  world.mailboxes = [ann, ben, ...others]
  // The third mailbox counts as connected although its preset has no calendar; that is looked up
  // later, when the calendars are listed.
  expect(reader.connectedAccountIds()).toEqual([ann.id, ben.id, others[0]?.id])
  // The first call stores its promise before awaiting it, so the second finds it and each mailbox
  // is listed once.
  const [account, ...more] = (await Promise.all([reader.accounts(), reader.accounts()]))[0] ?? []
  expect(more).toMatchObject([{ id: ben.id }])
  expect(account).toMatchObject({ id: ann.id, platform: 'caldav', email: ann.email, isPrimary: false })
  // `tasks` is left out because it holds no events. `garden` arrives with `can_edit: true`, which
  // the reader overrides.
  expect(account?.calendars).toMatchObject([
    { id: 'home', isPrimary: true, canEdit: false, isOwner: false, accountId: ann.id },
    { id: 'garden', isPrimary: false, canEdit: false },
  ])
  expect(world.requests).toEqual([ann.id, ben.id])

  // Subscribed with the whole address, and with the part before the "@".
  for (const username of ['BEN@home.example', 'ben']) {
    // Subscriptions are not part of the roster's key, so without a reset the remembered list would
    // be returned unchanged.
    reader.reset()
    // The first entry hides ben's calendar, whatever the case of the host. The others must not
    // hide ann's: one has another host, the other is of another kind.
    world.sources = [
      { kind: 'caldav', host: 'DAV.home.example', username },
      { kind: 'caldav', host: 'dav.elsewhere.example', username: 'ann' },
      { kind: 'ics', host: 'dav.home.example', username: null },
    ]
    expect(
      (await reader.accounts()).map(({ id }) => id),
      username,
    ).toEqual([ann.id])
  }
})

test('a window contains the events that overlap it, up to two years in each direction', async () => {
  const { world, reader } = open()
  const events = await reader.events(WEEK)
  expect(events.map(({ title }) => title)).toEqual(['Lesson', 'Night train', 'Holiday'])
  const [id = '', accountId = ''] = [events[0]?.id, events[0]?.accountId]
  expect(events[0]).toMatchObject({ source: 'caldav', readOnly: true, accountEmail: 'ann@home.example' })
  const [prefix, parts = ''] = id.split(':')
  expect(prefix).toBe('imap-caldav')
  // The id packs account, calendar and event id together, so equal event ids in two calendars stay
  // distinct.
  expect(JSON.parse(Buffer.from(parts, 'base64url').toString())).toEqual([accountId, 'home', 'Lesson'])
  expect(world.requests.at(-1)).toBe(`${accountId} 3 5`)

  const garden = await reader.events({ ...WEEK, calendarIds: ['garden'] })
  expect(garden.map(({ title }) => title)).toEqual(['Holiday'])
  const count = world.requests.length
  // With no matching calendar or account left, `events` returns before it asks the backend, and
  // the roster is still recent.
  expect(await reader.events({ ...WEEK, calendarIds: ['work'] })).toEqual([])
  expect(await reader.events(WEEK, undefined, new Set(['imap-ben@home.example']))).toEqual([])
  expect(world.requests).toHaveLength(count)

  // Exactly 730 days is still accepted. "soon" parses to NaN, which fails every comparison, so the
  // negated range check rejects it as well.
  await reader.events({ ...WEEK, start: daysFromNow(-730), end: daysFromNow(730) })
  for (const wide of [{ start: daysFromNow(-731) }, { end: daysFromNow(731) }, { end: 'soon' }])
    await expect(reader.events({ ...WEEK, ...wide })).rejects.toThrow('two-year range')
})

test('a window that is no longer wanted ends at once, even while the calendars are being listed', async () => {
  const listed = Promise.withResolvers<object>()
  const { world, reader } = open((_id, wantsEvents) => (wantsEvents ? {} : listed.promise))
  const ended = new AbortController()
  const left = reader.events(WEEK, ended.signal)
  const next = reader.events(WEEK)
  ended.abort()
  // The listing is still unanswered here, so the caller is released without it. The listing itself
  // goes on, and `next` uses it.
  await expect(left).rejects.toBe(ended.signal.reason)
  listed.resolve({})
  expect(await next).toHaveLength(3)
  // One listing shared by both windows, and one event read for `next`.
  expect(world.requests).toHaveLength(2)
})

// A list of changes may leave out events that stayed the same, so it is refused even though
// `events` is an array.
test.each([
  ['a list of changes', { incremental: true }],
  ['no list', { events: null }],
])('%s is no answer', async (_words, answer) => {
  const { reader } = open((_id, wantsEvents) => (wantsEvents ? answer : {}))
  await expect(reader.events(WEEK)).rejects.toThrow('Incomplete mailbox calendar snapshot')
})

test.each([
  ['the mailbox is removed', []],
  ['it needs a new sign-in', [mailbox('ann', { needsReauth: true })]],
  ['somebody else signs in', null],
])('nothing is shown of a read during which %s', async (_words, mailboxesThen) => {
  // The first round holds the listing open, the second the event read.
  for (const duringEvents of [false, true]) {
    const asked = Promise.withResolvers<void>()
    const answer = Promise.withResolvers<object>()
    const opened = open((_id, wantsEvents) => {
      if (wantsEvents !== duringEvents) return {}
      asked.resolve()
      return answer.promise
    })
    // The expectation is attached before the read can fail, so the rejection never goes unhandled.
    const ended = expect(opened.reader.events(WEEK)).rejects.toThrow(ImapCalendarSessionChangedError)
    // Without this wait the mailboxes would change before the read began, and an empty list would
    // simply give no events.
    await asked.promise
    if (mailboxesThen) opened.world.mailboxes = mailboxesThen
    else opened.reader.reset()
    // A backend that no longer knows the account refuses the request.
    answer.reject(new Error('This mailbox is not connected'))
    // The refusal must not surface: results are collected with `allSettled`, and epoch and
    // mailboxes are compared before any failure is rethrown.
    await ended
  }
})

test('calendars are listed once a minute, and again at once after a failure', async () => {
  let isBroken = false
  let answer = {}
  const { world, reader } = open(() => {
    if (isBroken) throw new Error('The provider is away')
    return answer
  })
  await reader.accounts()
  world.now += 59_000
  await reader.accounts()
  expect(world.requests).toHaveLength(1)
  // Now exactly 60 seconds old, the roster no longer counts as recent.
  world.now += 1_000
  isBroken = true
  await expect(reader.accounts()).rejects.toThrow('away')
  expect(reader.cachedAccounts()).toHaveLength(1)
  isBroken = false
  await reader.accounts()
  // The failed roster was dropped, so the next call asks again although the clock has not moved.
  expect(world.requests).toHaveLength(3)
  // Accounts were still known during the failure, so there is nothing to report as recovered.
  expect(world.recoveries).toBe(0)

  // The system's clock is set back.
  world.now -= 3_600_000
  // The roster now seems to come from an hour ahead. It is read anew rather than kept until the
  // clock catches up.
  await reader.accounts()
  expect(world.requests).toHaveLength(4)

  // Now nothing is known that could be shown meanwhile.
  reader.reset()
  isBroken = true
  await expect(reader.accounts()).rejects.toThrow('away')
  isBroken = false
  // The second call returns the stored promise and skips the code that reports a recovery, so two
  // callers cause one report.
  await Promise.all([reader.accounts(), reader.accounts()])
  expect(world.recoveries).toBe(1)

  // An account that may have a calendar counts as having one.
  reader.reset()
  isBroken = true
  await expect(reader.accounts()).rejects.toThrow('away')
  isBroken = false
  answer = { calendars: [] }
  // The recovery counts although no calendar was found: what matters is that the listing
  // succeeded.
  expect(await reader.accounts()).toEqual([])
  expect(world.recoveries).toBe(2)
  world.mailboxes = []
  expect(reader.cachedAccounts()).toEqual([])
  expect(await reader.accounts()).toEqual([])
})

test('a read right after the first sign-in waits until the accounts are known', async () => {
  const { world, reader } = open()
  const known = Promise.withResolvers<void>()
  Object.assign(world, { known: known.promise, mailboxes: [] })
  // The mailbox list is taken after `waitForAccounts` resolves; taken earlier it would be empty
  // and the result `[]`.
  const reading = reader.accounts()
  world.mailboxes = [mailbox('ann')]
  known.resolve()
  expect(await reading).toHaveLength(1)
})
