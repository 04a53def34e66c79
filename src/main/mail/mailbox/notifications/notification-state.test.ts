/*
 * Feeds hand-made snapshots to a new `NotificationSyncState` and compares what it then answers,
 * with no server involved. The snapshots within a test build on each other, so their order
 * matters. The last test passes the kept to-dos on to `computeNotificationBadge`, with a fake
 * unread lookup that records what it is asked.
 */
import { expect, test } from 'vitest'
import type { NotificationAnchor, NotificationSnapshot } from '#shared/types/notifications.ts'
import { computeNotificationBadge } from './badge-matches.ts'
import { NotificationSyncState } from './notification-state.ts'

const ACCOUNT = { id: 'gmail-ann@x.example', email: 'Ann@x.example', platform: 'gmail' } as const

/**
 * Platform and address are spelled differently from `ACCOUNT`, so a match also proves that both
 * are normalised before they are compared.
 */
const anchor = (messageId: string, details: Partial<NotificationAnchor> = {}): NotificationAnchor => ({
  platform: 'google',
  account: 'ann@X.example',
  message_id: messageId,
  thread_id: messageId,
  date: '2026-12-09T12:00:00Z',
  category: 'needs_you',
  todo_id: '',
  status: 'classified',
  notify: true,
  ...details,
})

const snapshot = (
  classifications: readonly NotificationAnchor[],
  details: Partial<NotificationSnapshot> = {},
): NotificationSnapshot => ({ version: '1', reset: false, classifications, ...details })

test('a to-do belongs to one message, and a message keeps its to-do until that is deleted', () => {
  const state = new NotificationSyncState()
  const messages = () => state.badgeTodos().map(({ meta }) => meta.messageId)
  state.apply(snapshot([anchor('a', { todo_id: 'todo' }), anchor('b')]))
  state.apply(snapshot([anchor('a', { category: 'upcoming' })]))
  expect(state.badgeTodos().map(({ category }) => category)).toEqual(['upcoming', 'needs_you'])

  state.apply(snapshot([anchor('c', { todo_id: 'todo' })]))
  expect(messages()).toEqual(['b', 'c'])
  // With an empty message id, the deletion finds its message through the to-do alone.
  state.apply(snapshot([anchor('', { todo_id: 'todo', deleted: true })]))
  expect(messages()).toEqual(['b'])
  state.apply(snapshot([anchor('d')], { reset: true }))
  expect(messages()).toEqual(['d'])
})

test('a message without a verdict waits for one, unless nothing can come or a later answer has it', () => {
  const state = new NotificationSyncState()
  // The one anchor of the conversation is from 12:00. It covers "earlier" at 11:00 but not "later"
  // at 13:00. "other" has no thread, so its own id is looked up instead and nothing is found.
  const emails = ['known', 'earlier', 'later', 'other'].map(id => ({
    id,
    threadId: id === 'other' ? null : 'thread',
    date: `2026-12-09T${id === 'later' ? 13 : 11}:00:00Z`,
  }))
  const statuses = (account = ACCOUNT) =>
    [...state.classifications(account, emails).values()].map(({ status }) => status)
  state.apply(snapshot([anchor('known', { thread_id: 'thread' })], { unavailable_accounts: [] }))
  expect(statuses()).toEqual(['classified', 'filtered', 'pending', 'pending'])
  state.apply(snapshot([], { unavailable_accounts: [ACCOUNT.id] }))
  state.apply(snapshot([]))
  // The empty snapshot just before does not mention the unavailable accounts, which leaves them as
  // they were.
  expect(statuses()).toEqual(['classified', 'filtered', 'unavailable', 'unavailable'])
  state.apply(snapshot([], { unavailable_accounts: [], classification_enabled: false }))
  expect(statuses()).toEqual(['classified', 'filtered', 'unavailable', 'unavailable'])
})

test('the badge asks only for mail of the right account and category since the end of the last working day', async () => {
  const state = new NotificationSyncState()
  state.apply(
    snapshot([
      anchor('mine'),
      anchor('soon', { category: 'upcoming' }),
      anchor('news', { category: 'cleanup' }),
      anchor('filtered', { status: 'filtered' }),
      anchor('outlook', { platform: 'outlook' }),
      anchor('else', { account: 'bo@x.example' }),
    ]),
  )
  const asked: unknown[] = []
  const count = (mode: 'all' | 'vedovud_needs_you' | 'vedovud_important', now: Date, sinceTs = 0) =>
    computeNotificationBadge({
      accounts: [ACCOUNT],
      todos: state.badgeTodos(),
      getMode: () => mode,
      async findUnread(_accountId, emailIds, since) {
        asked.push([emailIds, new Date(since).toString().slice(0, 21)])
        return emailIds.slice(-1)
      },
      sinceTs,
      now,
    })

  // Months count from 0, so 11 is December. Tuesday 20:00 looks back to Monday 18:00, and Monday
  // 9:00 looks past the weekend to Friday 18:00.
  const [tuesday, monday] = [new Date(2026, 11, 8, 20), new Date(2026, 11, 7, 9)]
  expect(await count('vedovud_needs_you', tuesday)).toEqual([
    { accountId: ACCOUNT.id, emailIds: ['mine'], latestEmailTs: Date.parse('2026-12-09T12:00:00Z') },
  ])
  await count('vedovud_important', monday)
  // A `sinceTs` later than Friday 18:00 becomes the start instead.
  await count('vedovud_needs_you', monday, new Date(2026, 11, 6, 7).getTime())
  // In mode "all" the lookup is not called, so `asked` ends with three entries.
  expect(await count('all', monday)).toEqual([])
  expect(asked).toEqual([
    [['mine'], 'Mon Dec 07 2026 18:00'],
    [['mine', 'soon'], 'Fri Dec 04 2026 18:00'],
    [['mine'], 'Sun Dec 06 2026 07:00'],
  ])
})
