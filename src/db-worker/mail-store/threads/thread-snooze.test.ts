/*
 * Checks the snooze records by running their SQL against an opened store, together with the inbox
 * rows that depend on them. Each test begins with two messages of one conversation in the inbox.
 * The helpers `hide` and `resurface` write the record first and touch the folder only if that
 * write changed a row, so a refused report leaves the inbox alone. `readPage` then stands for a
 * page from the server that knows no snooze, after which the reapply calls must hide or raise the
 * messages again.
 */
import { beforeEach, expect, test } from 'vitest'
import { type OpenedStore, openStore } from '#tests/support/open-mail-store.ts'
import { RAISE_TO_PIN_SQL, type SnoozeUpdate } from './thread-snooze.ts'

/**
 * The tests rely on these times rising in this order: a return at UNTIL lifts mail dated RECEIVED,
 * but leaves mail dated LATER where it is.
 */
const RECEIVED = '2026-01-01T00:00:00.000Z'
const ARMED = '2026-01-02T00:00:00.000Z'
const UNTIL = '2026-01-03T00:00:00.000Z'
const LATER = '2026-01-09T00:00:00.000Z'
const CYCLE = { snoozedAt: ARMED, snoozedUntil: UNTIL }

let opened: OpenedStore

beforeEach(() => {
  opened = openStore()
  readPage()
})

/** The server's lists know nothing of snoozes. */
const readPage = () =>
  opened.mail.setEmails(
    ['m1', 'm2'].map(id => ({
      email: { id, accountId: 'a', threadId: 't', date: RECEIVED, platform: 'outlook', unread: true },
      folders: ['INBOX'],
    })),
  )

/**
 * Spreads `more` last, so that a test can replace any field, including the times from CYCLE.
 */
const update = (
  state: 'snoozed' | 'resurfaced',
  version: number | null,
  more: object = {},
): SnoozeUpdate => ({
  accountId: 'a',
  threadId: 't',
  ...CYCLE,
  version,
  resurfacedAt: null,
  state,
  effectiveSortAt: state === 'resurfaced' ? UNTIL : null,
  ...more,
})

/** Applies a report as the synchronisation does. */
const hide = (version: number | null, more: object = {}) => {
  const rows = opened.mail.upsertThreadSnooze(update('snoozed', version, more))
  if (rows > 0) opened.mail.removeThreadFromFolder('t', 'a', 'INBOX')
  return rows
}

const resurface = (version: number | null, more: object = {}) => {
  const rows = opened.mail.upsertThreadSnooze(update('resurfaced', version, more))
  if (rows > 0) opened.mail.restoreThreadToFolder('t', 'a', 'INBOX', Date.parse(UNTIL))
  return rows
}

/**
 * The versions rise from the hide (1) over the return (2) to the seen badge (3). `staleRelease`
 * must delete nothing, because its guard names another start time and version 0.
 */
const EVENTS = {
  resurface: () => resurface(2),
  staleHide: () => hide(1),
  staleRelease: () =>
    opened.mail.clearThreadSnooze('a', 't', {
      state: 'snoozed',
      snoozedAt: RECEIVED,
      snoozedUntil: UNTIL,
      version: 0,
    }),
  // Makes the badge end up as seen in every order: `seen` has no effect while the conversation is
  // still hidden.
  seenAhead: () => opened.mail.markThreadSnoozeAcknowledgedAhead('a', 't', CYCLE, { version: 3 }),
  seen: () => opened.mail.markThreadSnoozeAcknowledged('a', 't', { ...CYCLE, version: 3 }),
} as const

/**
 * Returns all permutations, 120 for five events. The items must be distinct, since the filter
 * drops every item equal to the first.
 */
const ordersOf = <Item>(items: readonly Item[]): readonly (readonly Item[])[] =>
  items.length < 2
    ? [items]
    : items.flatMap(first => ordersOf(items.filter(item => item !== first)).map(rest => [first, ...rest]))

const timesInInbox = () =>
  opened.values(`SELECT date_ts FROM email_folders WHERE account_id = 'a' AND folder_id = 'INBOX'`)

test('the newest state of a snooze counts, in whatever order reports arrive, and no page undoes it', () => {
  for (const order of ordersOf(Object.keys(EVENTS) as (keyof typeof EVENTS)[])) {
    hide(1)
    for (const event of order) {
      EVENTS[event]()
      // Forces the page to store m2 anew, while m1 is already known. Both must end up in the same
      // place.
      opened.mail.deleteEmail('m2')
      readPage()
      opened.mail.reapplySnoozeHides('a', 'INBOX')
      opened.mail.reapplyResurfaceSortFloors('a', 'INBOX')
      const isHidden = opened.mail.isThreadSnoozed('a', 't')
      // Repeats the order and the event on both sides, so that a failure shows which sequence
      // broke.
      expect([order, event, timesInInbox()]).toEqual([
        order,
        event,
        isHidden ? [] : [Date.parse(UNTIL), Date.parse(UNTIL)],
      ])
    }
    const record = opened.mail.getThreadSnooze('a', 't')
    expect([order, record]).toMatchObject([order, { state: 'resurfaced', acknowledged: true, version: 3 }])
    expect(opened.mail.listSnoozeReconcileTargets('a')).toEqual([])
    // Without this the next order would start from a record with version 3, which refuses
    // `hide(1)`.
    opened.mail.clearThreadSnooze('a', 't')
  }
})

// Each row gives the changed fields, whether the badge stays seen, and the stored start. Two known
// starts decide alone, so a changed end does not matter in the last row. If one start is missing,
// the ends are compared, and a match keeps the known ARMED.
test.each([
  ['a new arming', { snoozedAt: LATER, snoozedUntil: LATER }, false, LATER],
  ['another arming with the same end', { snoozedAt: LATER }, false, LATER],
  ['the same one from an older server', { snoozedAt: null }, true, ARMED],
  ['another one from an older server', { snoozedAt: null, snoozedUntil: LATER }, false, null],
  ['the same one, woken early', { snoozedUntil: LATER, resurfacedAt: LATER }, true, ARMED],
])('a badge that was seen shows again only for another snooze, here %s: %o', (_, more, isSeen, snoozedAt) => {
  hide(1)
  opened.mail.markThreadSnoozeAcknowledgedAhead('a', 't', CYCLE)
  expect(resurface(1, more)).toBe(1)
  expect(opened.mail.getThreadSnooze('a', 't')).toMatchObject({ acknowledged: isSeen, snoozedAt })
})

test('refuses outdated reports, but not those without a version', () => {
  hide(5)
  expect(hide(4, { snoozedAt: LATER, snoozedUntil: LATER })).toBe(0)
  expect(resurface(4, { snoozedAt: RECEIVED })).toBe(0)
  // Version 4 is below 5, but the return of the same snooze is accepted all the same. The record
  // keeps 5, which is why `hide(4)` is still refused afterwards.
  expect(resurface(4)).toBe(1)
  expect(opened.mail.getThreadSnooze('a', 't')?.version).toBe(5)
  expect([hide(4), hide(null)]).toEqual([0, 1])
})

test('a badge is marked as seen once, and only by reports of its own snooze', () => {
  const { mail } = opened
  const seen = (guard: object) =>
    mail.markThreadSnoozeAcknowledged('a', 't', { ...CYCLE, version: 3, ...guard })
  hide(1)
  expect([seen({}), mail.markThreadSnoozeAcknowledged('a', 't')]).toEqual([0, 0])
  resurface(2, { snoozedAt: null })
  expect(opened.values('SELECT snoozed_at FROM thread_snooze')).toEqual([ARMED])
  expect([seen({ snoozedAt: LATER }), seen({ snoozedAt: null }), seen({ version: 1 })]).toEqual([0, 0, 0])
  expect([seen({}), seen({})]).toEqual([1, 0])

  // Starts over, because the old record would keep ARMED. The new one has no start, so the guard
  // is compared by its end.
  mail.clearThreadSnooze('a', 't')
  resurface(2, { snoozedAt: null })
  expect(seen({ snoozedUntil: LATER })).toBe(0)
  // The fence raises the version from 2 to 4, as a missing start counts as a match, but it does
  // not fill in the start.
  expect(mail.markThreadSnoozeAcknowledged('a', 't', null, { snoozedAt: ARMED, version: 4 })).toBe(1)
  expect(mail.getThreadSnooze('a', 't')).toMatchObject({ snoozedAt: null, version: 4 })
})

test('a release that was decided from an earlier look affects only that record', () => {
  hide(null)
  const guard = { state: 'snoozed', ...CYCLE, version: null }
  expect(opened.mail.clearThreadSnooze('a', 't', { ...guard, version: 1 })).toBe(0)
  expect(opened.mail.clearThreadSnooze('a', 't', guard)).toBe(1)
  // Deleting the record does not bring the messages back. This separate step does, and null gives
  // them their own dates.
  expect(opened.mail.restoreThreadToFolder('t', 'a', 'INBOX', null)).toBe(2)
  expect(timesInInbox()).toEqual([Date.parse(RECEIVED), Date.parse(RECEIVED)])
})

test("a snoozed conversation counts as missing while only the user's own messages are stored", () => {
  const listAbsent = () => opened.mail.listAbsentSnoozes('a', 'SENT')
  hide(1)
  expect(listAbsent()).toEqual([])
  const ownMail = { accountId: 'a', threadId: 't', date: LATER }
  opened.mail.setEmails([
    { email: { ...ownMail, id: 'draft', isDraft: true }, folders: ['DRAFT'] },
    { email: { ...ownMail, id: 'answer' }, folders: ['SENT'] },
  ])
  // m1 and m2 have left the inbox but are still stored, so the conversation is not missing yet.
  // Once they are gone, the draft and the sent answer do not count.
  expect(listAbsent()).toEqual([])
  for (const id of ['m1', 'm2']) opened.mail.deleteEmail(id)
  expect(listAbsent()).toEqual(['t'])
})

test('for a user without snooze nothing is hidden or kept back', async () => {
  const { mail } = opened
  hide(1)
  readPage()
  await mail.setSnoozeEnabled(false)
  expect([mail.isThreadSnoozed('a', 't'), mail.reapplySnoozeHides('a', 'INBOX')]).toEqual([false, []])
  resurface(2)
  readPage()
  expect([mail.listResurfaceSortPins('a'), mail.reapplyResurfaceSortFloors('a', 'INBOX')]).toEqual([[], []])
  // The records are still written and listed while the feature is off. Only their effect on the
  // inbox stops.
  expect([mail.listThreadSnoozeIds('a', 'resurfaced'), mail.listThreadSnoozeIds('a', 'snoozed')]).toEqual([
    ['t'],
    [],
  ])
})

test('a returned conversation stays at its time, below newer mail, and its move is reported', () => {
  const { mail } = opened
  resurface(1)
  mail.setEmail({ id: 'm3', accountId: 'a', threadId: 't', date: LATER }, ['INBOX'])
  // Puts m1 back to its own date, so the first call has something to raise. The second finds
  // nothing below the pin and reports no move.
  mail.setEmailFolders('m1', 'a', ['INBOX'])
  expect([
    mail.reapplyResurfaceSortFloors('a', 'INBOX'),
    mail.reapplyResurfaceSortFloors('a', 'INBOX'),
  ]).toEqual([['t'], []])
  const listed = mail.getEmailsForFolder('a', 'INBOX').emails.map(({ id, listSortTs }) => [id, listSortTs])
  expect(listed).toEqual([
    ['m3', Date.parse(LATER)],
    ['m1', Date.parse(UNTIL)],
    ['m2', Date.parse(UNTIL)],
  ])
  expect(mail.listResurfacedThreads('a')).toEqual([
    { threadId: 't', snoozedUntil: UNTIL, resurfacedAt: null, acknowledged: false },
  ])
})

test('finds the messages to move up by their conversation, however full the inbox is', () => {
  const plan = opened.rows(`EXPLAIN QUERY PLAN ${RAISE_TO_PIN_SQL}`).map(row => String(row.detail))
  // The first step must look up single messages by their id, not walk through the folder.
  expect(plan[0]).toContain('(account_id=? AND email_id=?')
})
