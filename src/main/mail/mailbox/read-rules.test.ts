/*
 * Checks the stateless rules for merging conversations, spotting folder hints, comparing unread
 * counts, searching the outbox and naming snooze failures. Most tests run a list of inputs through
 * one rule and compare the results in order, so an input and its expected value must keep the same
 * position.
 */
import { expect, test } from 'vitest'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import type { Folder } from '#shared/types/account.ts'
import {
  _classifySnoozeReconcileFailure,
  _outboxMatchesSearch,
  hasFolderHint,
  mergeThreadMetadata,
  unreadCountsChanged,
} from './read-rules.ts'

test('merged threads keep the larger counts and what only the cache knows', () => {
  const server = {
    threadId: 'both',
    accountId: 'a',
    messageCount: 5,
    unreadCount: 1,
    hasDraft: false,
    participants: ['Ada'],
  }
  const local = {
    threadId: 'both',
    accountId: 'a',
    messageCount: 3,
    unreadCount: 2,
    hasDraft: true,
    hasAttachments: true,
    hasReplied: true,
  }
  // The unread count stays 2, from the cache, while the message count becomes the server's 5. An
  // entry that only one side has passes through unchanged, without a `localMessageCount`.
  expect(mergeThreadMetadata({ both: server, remote: server }, { both: local, cached: local })).toEqual({
    both: { ...local, messageCount: 5, localMessageCount: 3, participants: ['Ada'] },
    remote: server,
    cached: local,
  })
  expect(mergeThreadMetadata(undefined, { cached: local })).toEqual({ cached: local })
})

test('empty labels and folder ids are no hint', () => {
  // Each entry fills a single field, so `every` proves that one is enough.
  const hints = [
    { labelIds: ['A'] },
    { labels: ['A'] },
    { folderId: 'A' },
    { folder_id: 'A' },
    { parentFolderId: 'A' },
  ]
  expect(hints.every(hasFolderHint)).toBe(true)
  expect(hasFolderHint({ labelIds: [], labels: [], folderId: '' })).toBe(false)
})

test('unread counts are compared for the account and all its folders', () => {
  const folder = (unreadCount: number, ...children: Folder[]): Folder => ({
    id: 'id',
    name: 'Name',
    wellKnownName: null,
    parentId: null,
    type: 'user',
    totalCount: 9,
    unreadCount,
    children,
  })
  const account = (unreadCount: number, primary: Folder[], more: Folder[]) => ({
    unreadCount,
    folders: { primary, more },
  })
  const before = account(1, [folder(1, folder(1))], [folder(1)])
  // In order: no change, a nested folder, the account's own count, a top folder, and an added
  // folder. The last has nothing unread, so only the length of the list gives it away.
  const later = [
    account(1, [folder(1, folder(1))], [folder(1)]),
    account(1, [folder(1, folder(9))], [folder(1)]),
    account(2, [folder(1, folder(1))], [folder(1)]),
    account(1, [folder(2, folder(1))], [folder(1)]),
    account(1, [folder(1, folder(1))], [folder(1), folder(0)]),
  ]
  expect(later.map(after => unreadCountsChanged(before, after))).toEqual([false, true, true, true, true])
})

test('an outbox search needs every word, in any field and letter case', () => {
  const email = { subject: 'Summer Plans', from: 'Ada <ada@post.example>', cc: ['grace@post.example'] }
  // Outer spaces, a blank term and a missing one all split into empty words, which every text
  // contains. The last term fails although "ada" matches, because "winter" is in no field.
  const terms = ['  ADA   plans ', 'grace', ' ', undefined, 'ada winter']
  expect(terms.map(term => _outboxMatchesSearch(email, term))).toEqual([true, true, true, true, false])
})

test('a failed snooze comparison counts as a network failure only without an answer', () => {
  const failure = (code: string, httpStatus?: number) =>
    new MailApiError({ message: 'failed', code, httpStatus })
  // The first two have no HTTP status either, so their codes must be tested before the status, or
  // both would count as network failures.
  const failures = [
    failure('snooze_reconcile_unavailable'),
    failure('not_logged_in'),
    failure('any'),
    failure('any', 500),
    new Error('bug'),
  ]
  expect(failures.map(_classifySnoozeReconcileFailure)).toEqual([
    'unavailable',
    'not_logged_in',
    'network',
    'other',
    'other',
  ])
})
