/*
 * Builds the buttons of example to-dos and checks their keys, icons, labels and order, both with
 * suggestions and without. The actions get a new feed context and a stub that reports no to-do as
 * being cleared, so an empty row results from the to-do itself. The labels come from the global
 * i18n object, which the tests share, so a test that changes the language must change it back.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, onTestFinished, test } from 'vitest'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { exampleTodo, exampleTodoAction } from '#tests/support/example-todo.ts'
import { setUpActionFile } from '#tests/support/set-up-action-file.ts'
import { createFeedContext } from './context.ts'
import { todoPills } from './todo-pills.ts'

const openPills = () => {
  setActivePinia(createPinia())
  return setUpActionFile(todoPills, createFeedContext(), { isTodoClearing: () => false })
}

test("the buttons follow the assistant's suggestions, and the row shows the first of each kind that fits", () => {
  const { todoQuickPills, todoRowQuickActions } = openPills()
  // The second entry has no id, so its key falls back to the label, and its blank folder is left
  // out. The last two match no action in the page and become menu buttons.
  const agentCanDo = [
    { id: 'a', kind: 'quick', label: 'File to Plans', actionType: 'move', suggestedFolder: ' Plans ' },
    { id: '', kind: 'quick', label: 'Move to Bills', suggestedFolder: ' ' },
    { id: 'c', kind: 'quick', label: 'Reply' },
    { id: 'd', kind: 'agentic', label: 'Compare the offers' },
    { id: 'e', kind: 'quick', label: 'Do it in Slack' },
  ].map(exampleTodoAction)
  const todo = exampleTodo({ brief: { intro: '', sections: [], agentCanDo } })
  expect(todoQuickPills(todo).map(({ key, icon, suggestedFolder }) => [key, icon, suggestedFolder])).toEqual([
    ['move:a', 'folder', 'Plans'],
    ['move:Move to Bills', 'folder', undefined],
    ['reply:c', 'reply', undefined],
    ['menu:d', 'sparkles', undefined],
    ['menu:e', 'reply', undefined],
  ])
  // The second move gives way to the first, and neither `reply` nor `menu` belongs in a row.
  expect(todoRowQuickActions(todo).map(({ key }) => key)).toEqual(['move:a'])
  expect(todoRowQuickActions({ ...todo, status: 'completed' })).toEqual([])
})

/**
 * Removes only the ids. The account stays, so a calendar to-do can still offer `schedule`.
 */
const WITHOUT_MAIL = { messageId: undefined, threadId: undefined }

test.each([
  [{}, ['move', 'archive']],
  [{ meta: WITHOUT_MAIL }, []],
  [{ meta: { accountEmail: undefined } }, []],
  [{ kind: 'calendar' }, ['rsvp', 'schedule']],
  [{ kind: 'calendar', meta: WITHOUT_MAIL }, ['schedule']],
  [{ kind: 'scheduled_skill' }, []],
])('without suggestions, %o offers %o', (details, keys) => {
  expect(
    openPills()
      .todoQuickPills(exampleTodo(details))
      .map(({ key }) => key),
  ).toEqual(keys)
})

test('the buttons of a row stay the same until the language changes', () => {
  const { todoRowQuickActions } = openPills()
  const todo = exampleTodo({})
  const english = todoRowQuickActions(todo)
  // Compares identity, not content: the second call must return the cached array.
  expect(todoRowQuickActions(todo)).toBe(english)
  i18n.global.setLocaleMessage('de-DE', { agent: { home: { quick: { archive: 'Archivieren' } } } } as never)
  i18n.global.locale.value = 'de-DE'
  onTestFinished(() => {
    i18n.global.locale.value = 'en-US'
  })
  expect(todoRowQuickActions(todo).at(-1)?.label).toBe('Archivieren')
})

// The status counts in either case. In the last row, a project alone is not enough for a result to
// view.
test.each([
  [{ runStatus: 'running', projectId: 'p' }, 'running'],
  [{ runStatus: 'FAILED' }, 'failed'],
  [{ runStatus: 'SUCCESS', projectId: 'p', projectOrigin: 'scheduled_run' }, 'view'],
  [{ runStatus: null, projectId: 'p', kind: 'scheduled_skill' }, 'view'],
  [{ runStatus: null, projectId: 'p' }, undefined],
])('the run of %o shows as %s', (details, variant) => {
  expect(openPills().todoRunPill(exampleTodo(details))?.variant).toBe(variant)
})
