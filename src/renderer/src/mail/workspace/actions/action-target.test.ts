/*
 * Checks which mail an action applies to when checked rows, a closed conversation and an open
 * message compete. Each row of the table gives one such state and the kind of target expected.
 */
import { expect, test } from 'vitest'
import type { EmailRow } from '#shared/types/email.ts'
import type { SelectedThreadContext } from '../../list/list-types.ts'
import { resolveActionTarget } from './action-target.ts'

const email = { id: 'm1', isDraft: false } as EmailRow
const draft = { ...email, isDraft: true }
const thread: SelectedThreadContext = {
  threadId: 't1',
  accountId: 'a1',
  members: [],
  aggregateUnread: false,
  aggregateMarked: false,
  representativeId: 'm1',
}

// Two checked rows win over everything. A draft is spared its conversation for three actions only,
// and a single checked row counts without an open message or for a permanent delete.
test.each([
  ['archive', 2, thread, email, 'bulk'],
  ['archive', 1, thread, email, 'thread'],
  ['archive', 1, null, email, 'message'],
  ['archive', 1, null, null, 'one-checked'],
  ['archive', 0, null, null, 'none'],
  ['archive', 0, thread, draft, 'message'],
  ['delete', 0, thread, draft, 'message'],
  ['spam', 0, thread, draft, 'message'],
  ['move', 0, thread, draft, 'thread'],
  ['flag', 0, thread, draft, 'thread'],
  ['read', 0, thread, draft, 'thread'],
  ['permanent-delete', 1, thread, draft, 'thread'],
  ['permanent-delete', 1, null, email, 'one-checked'],
  ['permanent-delete', 0, null, email, 'message'],
] as const)('%s with %i checked, case %#', (action, checkedCount, thread, email, kind) => {
  expect(resolveActionTarget(action, { checkedCount, thread, email }).kind).toBe(kind)
})
