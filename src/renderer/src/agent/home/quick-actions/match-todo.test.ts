/*
 * Checks which to-do is picked for an open message. Three to-dos compete for the same anchor by
 * message id, alias and conversation, and changing the preference shows their ranking one step at
 * a time. A table then offers one unsuitable to-do per row and expects null.
 */
import { expect, test } from 'vitest'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { exampleTodo } from '#tests/support/example-todo.ts'
import { matchTodoForEmail } from './match-todo.ts'

const ANCHOR = {
  accountEmail: ' Ada@Example.com',
  messageId: 'm1',
  messageIdAliases: ['<one@x>'],
  threadId: 't1',
}
const OF_THREAD = exampleTodo({ id: 'thread', meta: { messageId: 'm0' } })
const OF_MESSAGE = exampleTodo({ id: 'message' })
/**
 * With messageId and threadId blank, emailId is what ties this to-do to the message, through the
 * anchor's alias.
 */
const OF_ALIAS = exampleTodo({ id: 'alias', meta: { messageId: '', emailId: '<one@x>', threadId: '' } })

test('prefers a to-do about the message over one about its conversation, and a preferred one over both', () => {
  const todos = [OF_THREAD, OF_ALIAS, OF_MESSAGE]
  const match = (isPreferred?: (todo: AgentTodo) => boolean) =>
    matchTodoForEmail(todos, ANCHOR, isPreferred)?.id
  expect(match()).toBe('message')
  expect(match(({ id }) => id !== 'message')).toBe('alias')
  expect(match(({ id }) => id === 'thread')).toBe('thread')
  // When no candidate is preferred, the best ranked one is still returned: the preference reorders
  // but does not exclude.
  expect(match(() => false)).toBe('message')
  expect(matchTodoForEmail(todos, { ...ANCHOR, accountEmail: '' })).toBeNull()
})

test.for([
  { status: 'completed' },
  { status: 'dismissed' },
  { status: 'stale', staleReason: 'outbound_replied' },
  { kind: 'calendar', startTime: '2025-03-04T10:00:00Z' },
  { meta: { accountEmail: 'ben@example.com' } },
  { meta: { messageId: 'other', threadId: '' } },
])('%o matches no message', fields => {
  expect(matchTodoForEmail([exampleTodo(fields)], ANCHOR)).toBeNull()
})
