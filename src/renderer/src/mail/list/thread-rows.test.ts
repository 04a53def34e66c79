/*
 * Checks how loaded messages become rows, and how those rows are then grouped by day, flattened
 * into lines and matched with the open message. Each test passes plain message objects and a
 * Conversations value to buildThreadRows, then compares ids or a few fields of the result. What
 * varies most is the state of the conversation: standalone, cached, opened or described by
 * metadata. No component is mounted, so the expected order and labels follow from the input alone.
 */
import { expect, test } from 'vitest'
import type { EmailRow } from '#shared/types/email.ts'
import { exampleEmail, exampleThread } from '#tests/support/page/example-emails.ts'
import { groupByDate } from './date-groups.ts'
import {
  entryShowsOpenEmail,
  findSelectedThreadContext,
  flattenEntries,
  resolveEntryIds,
} from './list-entries.ts'
import { buildThreadRows, type Conversations, type RowView } from './thread-rows.ts'

/**
 * The other states spread this one and replace single fields. Its maps and its set are shared
 * between tests, so a test must not change them in place.
 */
const NONE: Conversations = {
  isStandalone: false,
  metadata: new Map(),
  cache: new Map(),
  openThreads: new Set(),
}
const INBOX: RowView = {
  folderKey: 'inbox',
  isScheduled: false,
  snoozedUntil: null,
  selfAddresses: ['ada@mail.test'],
  noRecipientLabel: 'Nobody',
}

/**
 * The common thread id puts these messages into one row, unless the conversations are standalone.
 */
const member = (id: string, time: number, fields: Partial<EmailRow> = {}) =>
  exampleEmail(id, time, { threadId: 't', ...fields })
const cached = (...members: EmailRow[]): Conversations => ({ ...NONE, cache: new Map([['t', members]]) })
/**
 * Opening needs the cache as well: the summary of an open row is built from the cached messages,
 * and is null when there are none.
 */
const opened = (...members: EmailRow[]): Conversations => ({
  ...cached(...members),
  openThreads: new Set(['t']),
})

test('rows are sorted by their latest sort time, and each shows its newest message', () => {
  // 'woken' is dated 10 but sorts by 90, so it comes first. 'first' and 'second' tie at 50, and
  // the later one in the input represents their thread. 'undated' has no readable time and comes
  // last.
  const emails = [
    exampleEmail('alone', 50, { threadId: null }),
    member('first', 50),
    member('second', 50),
    exampleEmail('undated', 'never'),
    exampleEmail('woken', 10, { listSortTs: 90 }),
  ]
  const idsIn = (conversations: Conversations, view = INBOX) =>
    buildThreadRows(emails, conversations, view).map(row => row.representative.id)
  expect(idsIn(NONE)).toEqual(['woken', 'alone', 'second', 'undated'])
  expect(idsIn({ ...NONE, isStandalone: true })).toEqual(['woken', 'alone', 'first', 'second', 'undated'])

  // The thread 't' moves from 50 to 99. The unreadable time of 'thread-woken' is ignored, so that
  // row keeps 90. The snoozed view sorts the soonest first, which gives 50, 90, 99 after the
  // undated row.
  const snoozedUntil = new Map([
    ['t', new Date(99).toISOString()],
    ['thread-woken', 'never'],
  ])
  expect(idsIn(NONE, { ...INBOX, snoozedUntil })).toEqual(['undated', 'alone', 'woken', 'second'])
})

// A message count of 5 wins over the two loaded messages, while 0 falls back to them. The
// metadata's unread count has no effect, but an unread cached message does. The cache leaves the
// count at 2, and standalone rows ignore it.
test.each([
  ['the metadata', { metadata: new Map([['t', { ...exampleThread('t', 5), unreadCount: 1 }]]) }, 5, false],
  ['empty metadata', { metadata: new Map([['t', exampleThread('t', 0)]]) }, 2, false],
  ['an unread cached member', cached(member('c', 1, { unread: true })), 2, true],
  ['conversations off', { ...cached(member('c', 1, { unread: true })), isStandalone: true }, 1, false],
])('count and unread state of a row with %s', (_, known, count, unreadInGroup) => {
  const [row] = buildThreadRows([member('a', 3), member('b', 2)], { ...NONE, ...known }, INBOX)
  expect(row).toMatchObject({ count, unreadInGroup })
})

test.each([
  ['inbox', 'Ada, Ben', 'About reply'],
  ['drafts', 'Ada, Ben', 'About draft'],
  ['sent', 'Ben, Cleo', 'About reply'],
] as const)('an open conversation in %s names %s', (folderKey, sendersLabel, subject) => {
  // In Sent, only messages from Ada contribute names, so Dan is left out. The blank recipient and
  // Ada's own address are dropped, and both spellings of Ben's address give one name.
  const own = { from: 'Ada <ada@mail.test>', to: ['Ben <ben@mail.test>', ' ', 'Cleo <cleo@mail.test>'] }
  const members = [
    member('start', 1, { ...own, to: ['BEN@mail.test', 'ada@mail.test'] }),
    member('reply', 2, { to: ['Dan <dan@mail.test>'] }),
    member('draft', 3, { ...own, isDraft: true }),
  ]
  const [row] = buildThreadRows(members, opened(...members), { ...INBOX, folderKey })
  expect(row?.summary).toMatchObject({ sendersLabel, subject, hasDraft: true })
})

test('in Sent, the hidden recipients of a message that the user has addressed to themself are named', () => {
  const own = { from: 'Ada <ada@mail.test>', to: ['ada@mail.test'], bcc: ['Ben <ben@mail.test>'] }
  const members = [member('start', 1, own), member('reply', 2)]
  const [row] = buildThreadRows(members, opened(...members), { ...INBOX, folderKey: 'sent' })
  expect(row?.summary?.sendersLabel).toBe('Ben')
})

test('days begin at local midnight, and a row without a time is earlier', () => {
  // Built from calendar days instead of steps of 24 hours, because a day on which the clocks
  // change has another length.
  const midnight = (day: number) => new Date(2026, 2, day).getTime()
  // Each boundary is tested on both sides: midnight belongs to the day it begins, and one
  // millisecond earlier to the day before.
  const times = [midnight(30), midnight(30) - 1, midnight(29), midnight(28), midnight(28) - 1]
  const emails = [
    ...times.map((time, index) => exampleEmail(`m${index}`, time)),
    exampleEmail('unsorted', midnight(29), { listSortTs: 0 }),
  ]
  const labels = { upcoming: 'U', today: 'T', yesterday: 'Y', earlier: 'E' }
  const groups = groupByDate(buildThreadRows(emails, NONE, INBOX), new Date(2026, 2, 29, 12), labels)
  expect(
    groups.map(({ label, threads }) => [label, ...threads.map(row => row.representative.id)].join(' ')),
  ).toEqual(['U m0', 'T m1 m2', 'Y m3', 'E m4 unsorted'])
})

test('a closed conversation stands for all its messages; in an open one each line stands for its own', () => {
  // The starred 'b' is the message that is open. It is passed only through the cache in most
  // cases, while 'c' is loaded but not cached.
  const [newest, sent, loaded] = [member('a', 3), member('b', 2, { isStarred: true }), member('c', 1)]
  const describe = (conversations: Conversations, emails = [newest, loaded]) => {
    const rows = buildThreadRows(emails, conversations, INBOX)
    const open = { selectedEmailId: 'b', selectedThreadId: 't' }
    const context = findSelectedThreadContext(rows, conversations, 'b')
    return {
      lines: flattenEntries(rows, conversations).map(entry => [
        resolveEntryIds(entry, conversations).join(''),
        entry.position,
        entryShowsOpenEmail(entry, conversations, open),
      ]),
      context: context && [context.members.map(({ id }) => id).join(''), context.aggregateMarked],
    }
  }
  // The line resolves to the cached ids 'ba', but the context also takes in the loaded 'c', with
  // the cached messages first. The star of 'b' marks the whole conversation.
  expect(describe(cached(sent, newest))).toEqual({ lines: [['ba', null, true]], context: ['bac', true] })
  expect(describe(opened(sent, newest))).toEqual({
    lines: [
      ['ba', null, false],
      ['a', 'first', false],
      ['b', 'last', true],
    ],
    context: null,
  })
  // With a single cached message there is nothing to unfold, so the open thread remains one line.
  expect(describe(opened(sent)).lines).toHaveLength(1)
  expect(describe(cached(sent, newest), [{ ...newest, isDraft: true }]).context).toBeNull()
  expect(describe({ ...cached(sent, newest), isStandalone: true }, [sent])).toEqual({
    lines: [['b', null, true]],
    context: null,
  })
})
