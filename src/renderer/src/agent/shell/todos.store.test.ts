/*
 * Runs the to-do part of the shell store against a local backend and a main process whose calls
 * can be recorded, held or replaced. One test follows a normal opening, a removal on the backend
 * and a second opening; the other follows a refused sign-in and the next user. Both get their
 * world from one helper and fix the order of events by hand.
 */
import { expect, test } from 'vitest'
import { suggestedTodos } from '#local-backend/agent/todos/todos.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'

const openTodos = async () => {
  const { backend, main, window } = await openConversations()
  return { main, window, shell: useNativeAgentShellStore(), suggested: backend.store.of(suggestedTodos) }
}

test('the to-dos load when the home opens, and are updated while it is open', async () => {
  const { main, shell, suggested } = await openTodos()
  expect([shell.todosSource, shell.todosRefreshState]).toEqual(['loading', 'loading'])
  shell.openTodos()
  await waitFor('the to-dos', () => shell.todos.length > 0 && shell.todosRefreshState === 'ready')
  const [first] = shell.todos
  if (!first) throw new Error('There is no to-do')
  suggested.remove(first.id)
  await waitFor('the change', () => !shell.todos.some(({ id }) => id === first.id))

  // A state that belongs to an earlier opening of the home does not count.
  const [opening] = main.callsOf('homeTodosOpen') as { openGeneration: number }[]
  // Closing and opening again raises the open generation, so the state pushed below still carries
  // the number of the first opening and must be dropped.
  shell.closeTodos()
  shell.openTodos()
  main.push('onTodosUpdated', { openGeneration: opening?.openGeneration ?? 0, state: 'unavailable' })
  expect(shell.todosRefreshState).toBe('loading')
  shell.closeTodos()
  expect(main.callsOf('homeTodosClose')).toHaveLength(2)
})

test('a refused sign-in shows at once, and neither an older answer nor an empty list hides it', async () => {
  const { main, shell, window } = await openTodos()
  const stopOpening = main.intercept('homeTodosOpen', () => ({ success: true, data: true }))
  const read = main.holdNext('homeTodosCached')
  shell.openTodos()
  await read.answered
  // The failure raises the read generation, so the answer that is held since before it is
  // discarded on release.
  main.push('onTodosAuthFailed', undefined)
  read.release()
  // This read is current, but an empty list without a snapshot version must not replace the
  // unavailable source.
  await shell.loadCachedTodos()
  expect([shell.todosSource, shell.todos]).toEqual(['unavailable', []])

  stopOpening()
  window.signOut()
  expect([shell.todosSource, shell.todosRefreshState]).toEqual(['loading', 'loading'])
  shell.openTodos()
  await waitFor('the to-dos of the next user', () => shell.todos.length > 0)
  shell.closeTodos()
})
