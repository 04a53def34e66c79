/*
 * Tests drafts whose text the server does not have yet, and the list of recent conversations with
 * the agent. Every test opens its own store, changes it through the mail methods and checks what
 * they read back. Some states, such as unreadable JSON, are written directly by SQL.
 */
import { expect, test } from 'vitest'
import { openStore } from '#tests/support/open-mail-store.ts'

test('unsaved text stays until the server has it, in the order in which it was started', () => {
  // Each reading of the clock gives a later time. The first save reads 1,000 ms, hence the
  // `createdAt` below, which the second save of d1 does not change.
  let now = 0
  const { mail, store } = openStore(() => now++)
  now = 1_000
  mail.setPendingDraft('d1', 'a', { subject: 'Hi' })
  mail.setPendingDraft('d2', 'a', { subject: 'Ho' }, 'then')
  mail.setPendingDraft('d1', 'a', { subject: 'Hi again', to: null })
  mail.setPendingDraft('', 'a', {})
  expect(mail.getPendingDraft('d1')).toEqual({
    emailId: 'd1',
    accountId: 'a',
    payload: { subject: 'Hi again', to: null },
    failedAt: null,
    createdAt: '1970-01-01T00:00:01.000Z',
  })
  const ids = (drafts: readonly Readonly<{ emailId: string }>[]) => drafts.map(({ emailId }) => emailId)
  expect([ids(mail.listPendingDrafts('a')), ids(mail.listFailedDrafts('a'))]).toEqual([['d1', 'd2'], ['d2']])

  // d2 already has the failure time 'then', so d1 is the only one left to promote.
  expect(mail.promoteAllPendingToFailed('at the start')).toBe(1)
  mail.markPendingDraftFailed('d2', 'later')
  expect(mail.listFailedDrafts('a').map(({ failedAt }) => failedAt)).toEqual(['at the start', 'later'])

  // A payload that cannot be parsed reads as null and drops out of the list, instead of making the
  // whole list fail.
  store.connection.exec(`UPDATE draft_pending SET payload_json = '{' WHERE email_id = 'd1'`)
  expect([mail.getPendingDraft('d1'), ids(mail.listPendingDrafts('a'))]).toEqual([null, ['d2']])
  mail.clearPendingDraft('d2')
  expect([mail.getPendingDraft('d2'), mail.listPendingDrafts('')]).toEqual([null, []])
})

test('text written in a draft of another program counts as saved also after a restart', () => {
  const { mail } = openStore()
  mail.setPendingDraft('imap:v2:theirs', 'imap-a', {})
  mail.setPendingDraft('own', 'imap-a', {})
  expect(mail.promoteAllPendingToFailed('at the start')).toBe(1)
  expect(mail.listFailedDrafts('imap-a').map(({ emailId }) => emailId)).toEqual(['own'])
})

test('lists conversations with the agent by page, newest first, with their unread state', () => {
  const { mail, store } = openStore()
  const updateTime = '2026-01-01T00:00:00Z'
  const recents = ['b', 'a', 'c'].map(id => ({ id, name: id, updateTime }))
  mail.upsertAgentRecents([...recents, { id: 'z', name: 'z', updateTime: null }], 1)
  // Both have ended without being viewed, so they are unread. The upsert that renames a must keep
  // this mark.
  store.connection.exec(`UPDATE agent_recents SET last_ended_at = 5 WHERE id IN ('a', 'z')`)
  mail.upsertAgentRecents([{ id: 'a', name: 'renamed', updateTime: '2026-01-02T00:00:00Z' }], 2)

  const page = mail.getAgentRecents(0, 3)
  expect(page.items.map(({ id }) => id)).toEqual(['a', 'c', 'b'])
  expect(page.items[0]).toEqual({
    id: 'a',
    name: 'renamed',
    updateTime: '2026-01-02T00:00:00Z',
    unread: true,
  })
  expect(page).toMatchObject({ total: 4, unreadTotal: 2, hasMore: true })
  // Naming z in the last argument lowers the unread total from 2 to 1, but z stays in the list.
  expect(mail.getAgentRecents(3, 900, ['z', 'b', ''])).toMatchObject({
    items: [{ id: 'z' }],
    unreadTotal: 1,
    hasMore: false,
  })
  // Offset and limit are forced into range, so even a limit of 0 gives one row.
  expect(mail.getAgentRecents(-1, 0).items).toHaveLength(1)
  expect(mail.getAgentRecents(Number.NaN, 1.9).items).toHaveLength(1)
})

test('whether a conversation is unread depends on the last mark, even if the clock was set back', () => {
  const { mail } = openStore()
  mail.upsertAgentRecents([{ id: 'a', name: 'a', updateTime: null }], 1)
  const isUnread = () => mail.getAgentRecents(0, 1).items[0]?.unread
  mail.stampAgentRecentEnded('a', 900)
  // A plain comparison of 900 with 100 would still call the conversation unread.
  mail.stampAgentRecentViewed('a', 100)
  expect(isUnread()).toBe(false)
  mail.stampAgentRecentEnded('a', 200)
  expect(isUnread()).toBe(true)
})
