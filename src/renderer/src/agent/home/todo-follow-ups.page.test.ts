/*
 * Renders the follow-up buttons of a to-do in a browser and checks which events the component
 * emits. `show` returns the reactive props, so that a test can change them later as a parent
 * would, together with a mock for each of the three events.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import type { Folder } from '#shared/types/account.ts'
import { exampleFolder } from '#tests/support/page/example-folders.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import TodoFollowUps from './todo-follow-ups.vue'
import type { TodoFollowUp } from './todo-pill.ts'

/**
 * The label also serves as the key, so the labels within one list must differ.
 */
const pill = (kind: TodoFollowUp['kind'], label: string, more: Partial<TodoFollowUp> = {}): TodoFollowUp => ({
  key: label,
  kind,
  label,
  icon: 'folder',
  prompt: '',
  ...more,
})

const show = (followUps: readonly TodoFollowUp[]) => {
  const heard = { followUp: vi.fn(), move: vi.fn(), moveSuggested: vi.fn() }
  const props = shallowReactive({
    todoId: 'first',
    followUps,
    moveFolders: [] as readonly Folder[],
    moveFoldersState: 'loading' as 'loading' | 'ready' | 'unavailable',
    quickActionPending: false,
  })
  // The props are spread inside the render function, which makes it depend on them. Spread
  // outside, they would keep their first values, and a later change would not reach the component.
  showComponent(() =>
    h(TodoFollowUps, {
      ...props,
      onFollowUp: heard.followUp,
      onMove: heard.move,
      onMoveSuggested: heard.moveSuggested,
    }),
  )
  return { props, ...heard }
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const picker = () => page.getByRole('dialog', { name: 'Move to folder' })

test('mail can move to the suggested folder with one press, or to any other one from the picker', async () => {
  const { props, move, moveSuggested } = show([
    pill('move', 'File it', { suggestedFolder: 'invoices' }),
    pill('move', 'Put it away', { suggestedFolder: 'Nowhere' }),
  ])
  // No folders are known yet.
  await button('File it').click({ force: true })
  // While the folders load, the button keeps its own label, and the press neither moves anything
  // nor opens the picker.
  await expect.element(button('File it')).toHaveAttribute('aria-busy', 'true')
  expect(picker().elements()).toEqual([])

  const [invoices, trips] = [exampleFolder('Invoices'), exampleFolder('Trips')]
  // "invoices" now matches a folder in spite of the letter case, and the button names it.
  // "Nowhere" matches none, so that button keeps its label and opens the picker.
  Object.assign(props, { moveFolders: [invoices, trips], moveFoldersState: 'ready' })
  await button('Move to Invoices').click()
  expect(moveSuggested).toHaveBeenCalledExactlyOnceWith(invoices)

  await button('Choose another folder').click()
  await picker().getByRole('option', { name: 'Trips' }).click()
  // The picker reports a string, whereas the suggested move above hands over the folder itself.
  expect(move).toHaveBeenCalledExactlyOnceWith('Trips')
  await expect.poll(() => picker().elements()).toEqual([])

  // The folder must apply to the message for which the picker was opened.
  await button('Put it away').click()
  await expect.element(picker()).toBeVisible()
  props.todoId = 'second'
  await expect.poll(() => picker().elements()).toEqual([])
})

test('no action runs twice while the server has not answered', async () => {
  const { props, followUp, moveSuggested } = show([
    pill('archive', 'Archive'),
    pill('reply', 'Reply'),
    pill('done', 'Mark as done', { pending: true }),
    pill('move', 'File it', { suggestedFolder: 'Invoices' }),
  ])
  Object.assign(props, {
    moveFolders: [exampleFolder('Invoices')],
    moveFoldersState: 'ready',
    quickActionPending: true,
  })
  // The clicks are forced, because a normal one would wait for a disabled button to become
  // enabled.
  for (const name of ['Archive', 'Mark as done', 'Move to Invoices', 'Choose another folder', 'Reply']) {
    await expect.element(button(name)).toBeVisible()
    await button(name).click({ force: true })
  }
  // A reply gets through, since only the other actions are blocked while `quickActionPending` is
  // set.
  expect(followUp.mock.calls.map(([{ label }]) => label)).toEqual(['Reply'])
  expect(moveSuggested).not.toHaveBeenCalled()
  expect(picker().elements()).toEqual([])
})
