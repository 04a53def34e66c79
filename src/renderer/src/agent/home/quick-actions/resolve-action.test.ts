/*
 * Checks which in-page action a suggestion of the assistant stands for, with an empty text meaning
 * none. The table varies the suggestion while the to-do stays the same, and the last test varies
 * the message and account of the to-do.
 */
import { expect, test } from 'vitest'
import { exampleTodo, exampleTodoAction } from '#tests/support/example-todo.ts'
import { resolveTodoQuickAction } from './resolve-action.ts'

const NO_MESSAGE = { messageId: '', threadId: '' }

// The order of the word patterns shows in the first row, where schedule is tested before reply.
// The pattern for reply_all accepts a space, a hyphen or " to " but no underscore, so the id
// reply_all counts as reply. Naming Drive rules a suggestion out even with a valid actionType.
test.for([
  [{ label: 'Reply and schedule the meeting' }, 'schedule'],
  [{ label: 'Respond' }, 'rsvp'],
  [{ label: 'Add the event' }, 'schedule'],
  [{ label: 'Review the eventual costs' }, ''],
  [{ label: 'Reply-all' }, 'reply_all'],
  [{ label: 'Reply to all' }, 'reply_all'],
  [{ id: 'reply_all' }, 'reply'],
  [{ label: 'File to Clients' }, 'move'],
  [{ label: 'Do it', actionType: 'archive' }, 'archive'],
  [{ label: 'Share the file on Drive', actionType: 'forward' }, ''],
  [{ label: 'Schedule a meeting', kind: 'agentic' }, ''],
  [{ label: 'Prepare', kind: 'agentic', suggestedStartTime: 'Friday' }, 'schedule'],
  [{ label: 'Prepare', kind: 'agentic', suggestedTitle: '  ' }, ''],
] as const)('%o stands for "%s"', ([entry, action]) => {
  const resolve = resolveTodoQuickAction(exampleTodo(), exampleTodoAction({ kind: 'quick', ...entry }))
  expect(resolve).toBe(action)
})

test('only a meeting needs no message, and every action needs an account', () => {
  const [move, schedule] = (['move', 'schedule'] as const).map(actionType =>
    exampleTodoAction({ kind: 'quick', actionType }),
  )
  if (!move || !schedule) throw new Error('No actions')
  const withoutMessage = exampleTodo({ meta: NO_MESSAGE })
  expect(resolveTodoQuickAction(withoutMessage, move)).toBe('')
  expect(resolveTodoQuickAction(withoutMessage, schedule)).toBe('schedule')
  // A conversation alone is enough for an action that needs a message.
  expect(resolveTodoQuickAction(exampleTodo({ meta: { ...NO_MESSAGE, threadId: 't1' } }), move)).toBe('move')
  expect(resolveTodoQuickAction(exampleTodo({ meta: { accountEmail: '' } }), schedule)).toBe('')
})
