/*
 * Feeds snooze events to a test mailbox and checks the inbox, the sort times and the signals that
 * follow. The cases share one pattern: hide or restore conversations, let a page write or a user's
 * action interfere, then apply events again. Since the feed repeats its events, many cases check
 * that a repetition changes nothing and signals nothing. Others cover events that must be refused,
 * because they are outdated, meant for another mailbox, or overtaken by the user or by the removal
 * of the account.
 */
import { expect, test } from 'vitest'
import {
  SNOOZE_CHANGE_RESURFACE_ACKNOWLEDGED as ACKNOWLEDGE,
  SNOOZE_CHANGE_REMOVED_FROM_INBOX as HIDE,
  SNOOZE_CHANGE_RESURFACED as RESTORE,
  type SnoozeChange,
} from '#main/mail-api/snooze/snooze-changes.ts'
import { UNSNOOZE_GUARD_MS } from '#shared/mail/limits.ts'
import { openSync } from '#tests/support/mailbox/open-sync.ts'
import { switchSnooze } from '#tests/support/snooze-gate.ts'
import { _applySnoozeEvents } from './snooze-events.ts'

const UNTIL = '2025-06-02T08:00:00.000Z'
const LATER = '2025-06-02T09:00:00.000Z'

/**
 * Version 2 leaves room for an older event in a test. The platform and address are null, which
 * contradicts no account.
 */
const eventOf = (
  type: SnoozeChange['type'],
  threadId: string,
  fields: Partial<SnoozeChange> = {},
): SnoozeChange => ({
  type,
  threadId,
  snoozedAt: '2025-06-01T08:00:00.000Z',
  snoozedUntil: UNTIL,
  version: 2,
  platform: null,
  accountEmail: null,
  effectiveSortAt: null,
  resurfacedAt: null,
  ...fields,
})

/** Opens an inbox with the conversations "a", "b" and "c", each of one message of that id. */
const openThreads = async ({ isSnoozeOn = true } = {}) => {
  switchSnooze(isSnoozeOn)
  const opened = await openSync({ messagesPerMailbox: 0 })
  const mailbox = opened.mail.of('outlook')
  const { accountId } = mailbox
  const folderId = mailbox.folderId('inbox')
  const date = '2025-01-01T00:00:00Z'
  // Writes straight to the storage, so no snooze is reasserted afterwards. A second call puts
  // hidden conversations back into the inbox, and returned ones back at their old date.
  const writePage = () =>
    opened.storage.setEmails(['a', 'b', 'c'].map(id => ({ id, threadId: id, accountId, folderId, date })))
  await writePage()
  return {
    ...opened,
    accountId,
    writePage,
    apply: (...events: readonly SnoozeChange[]) => _applySnoozeEvents(opened.sync, accountId, events),
    listInbox: () => opened.storedIds(accountId, folderId),
    // The times come in the order of the message ids but without them: while "a" is hidden, the
    // first time is that of "b".
    listSortTimes: () => opened.query('SELECT date_ts FROM email_folders ORDER BY email_id'),
  }
}

test('the same events twice do what they do once, and an early wake is no due notice', async () => {
  const { apply, listInbox, listSortTimes, record, clock, accountId } = await openThreads()
  const [written, due, seen] = [
    record('topNPageWritten'),
    record('snoozeResurfaced'),
    record('snoozeAckDownlinkApplied'),
  ]
  const applyTwice = async (...events: readonly SnoozeChange[]) => {
    await apply(...events)
    await apply(...events)
  }
  await applyTwice(eventOf(HIDE, 'a'), eventOf(HIDE, 'b'), eventOf(HIDE, 'c'))
  expect(listInbox()).toEqual([])

  await applyTwice(
    eventOf(RESTORE, 'a', { effectiveSortAt: LATER }),
    eventOf(RESTORE, 'b', { resurfacedAt: UNTIL }),
    eventOf(RESTORE, 'c', { snoozedUntil: null }),
    eventOf(ACKNOWLEDGE, 'a'),
  )
  // "a" sorts at its effective time, "b" has none and falls back to the end of its snooze, and "c"
  // has neither and gets the present time.
  expect(listSortTimes()).toEqual([Date.parse(LATER), Date.parse(UNTIL), clock.now()])
  // "b" is the one with a time of return, which makes it an early wake: it is back in the inbox,
  // but raises no notice.
  expect(due).toEqual([{ accountId, threadIds: ['a', 'c'] }])
  expect(seen).toEqual([{ accountId, count: 1 }])
  // One signal comes from the first round of hides and one from the first round of returns. In the
  // repetitions every outcome is "unchanged", so they end before any signal.
  expect(written).toHaveLength(2)
})

test('a page without events puts back what its writes have undone', async () => {
  const { apply, writePage, listInbox, listSortTimes } = await openThreads()
  await apply(eventOf(HIDE, 'a'), eventOf(RESTORE, 'b'))
  await writePage()
  expect(listInbox()).toContain('a')
  // Even without events, the call first reapplies the stored hides and sort times. That takes "a"
  // out again and moves "b" from its January date back to the end of its snooze.
  await apply()
  expect([listInbox(), listSortTimes()[0]]).toEqual([['b', 'c'], Date.parse(UNTIL)])
})

test('a conversation that a pulled page brings back right when it is due still raises its notice, once', async () => {
  const { apply, writePage, record, accountId } = await openThreads()
  const due = record('snoozeResurfaced')
  await apply(eventOf(HIDE, 'a'))
  await writePage()
  // The record still says "snoozed" here, so the return counts as due even if the page has already
  // put the row back. At the next event it says "resurfaced" and nothing is left to restore, so no
  // second notice follows.
  await apply(eventOf(RESTORE, 'a'))
  await apply(eventOf(RESTORE, 'a'))
  expect(due).toEqual([{ accountId, threadIds: ['a'] }])
})

test.each([
  ['archived', { removed_folder_ids: ['INBOX'] }],
  ['deleted', { removed_folder_ids: ['INBOX'], added_folder_ids: ['TRASH'] }],
])(
  'Gmail mail with an answer that is %s after its return stays away when the event is repeated',
  async (_, move) => {
    switchSnooze(true)
    const { mail, storage, sync, storedIds, record } = await openSync({ messagesPerMailbox: 0 })
    const { accountId } = mail.of('gmail')
    const due = record('snoozeResurfaced')
    const apply = (type: SnoozeChange['type']) => _applySnoozeEvents(sync, accountId, [eventOf(type, 'a')])
    const date = '2025-01-01T00:00:00Z'
    const fields = { threadId: 'a', accountId, platform: 'gmail', date }
    await storage.setEmails([
      { ...fields, id: 'a', folderId: 'INBOX' },
      { ...fields, id: 'answer', folderId: 'SENT' },
    ])
    await apply(HIDE)
    await apply(RESTORE)
    // The answer belongs to the same conversation but stays in SENT: a return does not pull it
    // into the inbox.
    expect(storedIds(accountId, 'INBOX')).toEqual(['a'])

    await storage.patchEmail('a', move, accountId)
    // The record already holds a return with the same end, so the storage is told that this one is
    // repeated, and the user's move stands.
    await apply(RESTORE)
    expect([storedIds(accountId, 'INBOX'), due]).toEqual([[], [{ accountId, threadIds: ['a'] }]])
  },
)

test('events that are older than the record, or name another mailbox, change nothing', async () => {
  const { apply, listInbox, record } = await openThreads()
  const seen = record('snoozeAckDownlinkApplied')
  const earlier = { version: 1, snoozedAt: '2025-05-01T08:00:00.000Z' }
  await apply(eventOf(RESTORE, 'a'), eventOf(HIDE, 'b'))
  // The stored records stand against the first two events, which carry version 1. The
  // acknowledgements have a current version, but one names another platform and the other another
  // address.
  await apply(
    eventOf(HIDE, 'a', earlier),
    eventOf(RESTORE, 'b', earlier),
    eventOf(ACKNOWLEDGE, 'a', { platform: 'gmail' }),
    eventOf(ACKNOWLEDGE, 'a', { accountEmail: 'other@mail.test' }),
  )
  expect([listInbox(), seen]).toEqual([['a', 'c'], []])
  // Platforms are compared without regard to case, so "Outlook" fits this account.
  await apply(eventOf(ACKNOWLEDGE, 'a', { platform: 'Outlook' }))
  expect(seen).toHaveLength(1)
})

test('a conversation that the user woke stays until the guard ends or it is snoozed again', async () => {
  const { apply, listInbox, manager, clock, accountId } = await openThreads()
  for (const threadId of ['a', 'b']) manager.noteUnsnoozed(accountId, threadId)
  manager.clearUnsnoozeGuard(accountId, 'b')
  // The guard includes its last millisecond: at exactly this age "a" is still protected, and one
  // millisecond later it is not. "b" lost its guard at once, as after a new snooze.
  clock.advance(UNSNOOZE_GUARD_MS)
  await apply(eventOf(HIDE, 'a'), eventOf(HIDE, 'b'))
  expect(listInbox()).toEqual(['a', 'c'])
  clock.advance(1)
  await apply(eventOf(HIDE, 'a'))
  expect(listInbox()).toEqual(['c'])
})

test.each(['snooze is off', 'the account is removed'])('nothing is hidden when %s', async reason => {
  const { apply, listInbox, manager, accountId } = await openThreads({
    isSnoozeOn: reason !== 'snooze is off',
  })
  // Not awaited yet: the call has taken its lease and is waiting for the snooze check when the
  // account is removed. Every later step then finds the lease ended, and the error is logged
  // instead of thrown.
  const applying = apply(eventOf(HIDE, 'a'))
  if (reason === 'the account is removed') manager.removeAccount(accountId)
  await applying
  expect(listInbox()).toEqual(['a', 'b', 'c'])
})
