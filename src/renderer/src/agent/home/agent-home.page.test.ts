/*
 * Mounts the agent home in a browser page whose bridge gives prepared answers, then works it by
 * mouse and keyboard like a user. openHome is the common start: it sets up the bridge and the
 * component, and returns handles with which a test can answer the identity request, push events or
 * add skills later. Many tests leave the identity unanswered, since the stored to-dos show without
 * it. The checks look mainly at what is visible and where the focus ends up.
 */
import { expect, test } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import { h, nextTick } from 'vue'
import { useAugustCampaignStore } from '#renderer/promotions/campaign-store.ts'
import type { AgentHomeIdentity, NativeAgentSkill } from '#shared/types/agent-home.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { PublicSession } from '#shared/types/session.ts'
import { exampleStatus } from '#tests/support/example-campaign.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { exampleTodo } from '#tests/support/example-todo.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import AgentHome from './agent-home.vue'

const success = <Data>(data: Data) => ({ success: true, data }) as const
const failure = (code: string) => ({ success: false, error: { message: 'No', code } }) as const

const CATEGORY = { id: 'fyi', name: 'Good to know', description: '', collapseView: false }

/** A recent to-do, because older ones no longer show. */
const newTodo = (fields: Partial<Omit<AgentTodo, 'meta'>> = {}, ageMs = 0) =>
  exampleTodo({ updatedAt: new Date(Date.now() - ageMs).toISOString(), ...fields })

/**
 * moreAnswers is spread last into nativeAgent, so a test can add a method there or replace one of
 * the defaults, such as homeLibrarySkills.
 */
const openHome = async (todos: readonly AgentTodo[] = [newTodo()], moreAnswers = {}) => {
  await page.viewport(1200, 800)
  // Stays open until answerIdentity is called, so a test can look at the screen before the
  // identity is known. homeIdentity reads this variable on each call, so reassigning it changes
  // the answer to later requests.
  let identity = Promise.withResolvers<
    ReturnType<typeof success<AgentHomeIdentity>> | ReturnType<typeof failure>
  >()
  /** Empty while the server cannot be reached. */
  const library: NativeAgentSkill[] = []
  const feed = { refreshes: 0 }
  const { push } = openPageBridge({
    auth: { getSession: () => ({ dorovId: 'ada' }) as PublicSession },
    userCenter: { getInfo: () => null, openMembership: () => false },
    promotion: { getVedovudAugustStatus: () => success(exampleStatus()) },
    emailBrain: {
      getCategories: () =>
        success({ categories: [CATEGORY], isDefault: false, defaultCategories: [CATEGORY] }),
    },
    mail: { opsGetNetworkState: () => success({ state: 'offline' }) },
    calendar: {
      listEventsCached: () => success({ events: [] }),
      // The cached list above is empty while this call finds an event, which is the case that the
      // meeting test needs.
      getEvent: () => success(exampleEvent({ isOrganizer: true })),
    },
    nativeAgent: {
      homeIdentity: () => identity.promise,
      // Hands out a copy, so a skill pushed into library later can reach the screen only through a
      // new request.
      homeLibrarySkills: () => success([...library]),
      homeRefreshTodos: () => {
        feed.refreshes++
        return success(true)
      },
      homeTodosCached: () =>
        success({
          todos,
          todoCount: todos.length,
          changed: true,
          source: 'llm',
          snapshotVersion: '1',
          taxonomy: null,
          refreshState: 'ready',
          openGeneration: 0,
        }),
      ...moreAnswers,
    },
  })
  const props = { active: true, prewarmEnabled: true, agentManagedModel: false, historyWidth: 0 }
  const place = { style: 'display: flex; block-size: 800px' }
  showComponent({ setup: () => () => h('div', place, h(AgentHome, props)) })
  return {
    push,
    library,
    feed,
    // The first call settles the request that is waiting. On a later call resolve has no effect,
    // because that promise is already settled, and the new answer comes from the replaced promise
    // alone.
    answerIdentity(answer: Awaited<typeof identity.promise>): void {
      identity.resolve(answer)
      // For later requests.
      identity = { ...identity, promise: Promise.resolve(answer) }
    },
  }
}

test('the stored to-dos show at once, stay during an outage, and are updated when the server answers again', async () => {
  const { answerIdentity, library, push, feed } = await openHome()
  const todo = page.getByText('Answer Ben')
  await expect.element(todo).toBeVisible()
  answerIdentity(failure('ENETWORK'))
  const notice = page.getByText(/^No connection\./)
  await expect.element(notice).toBeVisible()
  await expect.element(todo).toBeVisible()

  // The network works again before the server does.
  answerIdentity(failure('HttpStatusError'))
  // The bridge starts offline, so this is a change to online, and it makes the home ask for the
  // identity again. The answer prepared just before then replaces the first notice with the one
  // for a server outage.
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  const outage = page.getByText(/^The server did not answer\./)
  await expect.element(outage).toBeVisible()
  await expect.element(todo).toBeVisible()

  answerIdentity(success({ dorovId: 'ada', primaryEmail: '', hasAccess: true, hasPersona: true }))
  library.push({ slug: 'travel-plan', label: 'Plan a trip' } as NativeAgentSkill)
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  // Vue runs a watcher once per tick and compares with the value of its last run. Without this
  // pause, going offline and back online would look like no change, and nothing would be asked
  // again.
  await nextTick()
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => outage.query()).toBeNull()
  await expect.element(page.getByText('Plan a trip')).toBeVisible()

  // Later the connection fails for a while.
  useNativeAgentShellStore().todosRefreshState = 'unavailable'
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  await nextTick()
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => feed.refreshes).toBe(1)
})

test('the focus stays on a skill that cannot be loaded', async () => {
  const text = Promise.withResolvers<ReturnType<typeof failure>>()
  const skills = [{ slug: 'travel-plan', label: 'Plan a trip' }]
  await openHome([], { homeLibrarySkills: () => success(skills), homeSkillBody: () => text.promise })
  const skill = page.getByRole('button', { name: /Plan a trip/ })
  await skill.click()
  await expect.element(skill).toBeDisabled()
  text.resolve(failure('ENETWORK'))
  await expect.element(skill).toBeEnabled()
  // A browser may drop the focus from a button that becomes disabled, so being enabled again is
  // not enough: the focus has to be there too.
  await expect.element(skill).toHaveFocus()
})

test('a user without access sees no to-dos, and can try again', async () => {
  const { answerIdentity } = await openHome()
  answerIdentity(success({ dorovId: 'ada', primaryEmail: '', hasAccess: false, hasPersona: false }))
  await expect.element(page.getByText('Your to-dos cannot be shown')).toBeVisible()
  // query looks once, without waiting. That is enough, because the line before has already waited
  // for the screen without access.
  expect(page.getByText('Answer Ben').query()).toBeNull()
  const retry = page.getByRole('button', { name: 'Try again' })
  await expect.element(retry).toBeVisible()
  // Has to come before the button is pressed, since the new request takes whatever answer is
  // prepared at that moment.
  answerIdentity(success({ dorovId: 'ada', primaryEmail: '', hasAccess: true, hasPersona: true }))
  ;(retry.element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Answer Ben')).toBeVisible()
  await expect.element(page.getByRole('heading', { level: 1 })).toHaveFocus()
})

test('only the pressed button shows that a section is being cleared', async () => {
  // The update never settles, so the section stays busy for as long as the checks need.
  await openHome([newTodo({ category: 'cleanup' })], { homeTodosUpdate: () => new Promise(() => {}) })
  const markRead = page.getByRole('button', { name: 'Mark all as read' })
  const archive = page.getByRole('button', { name: 'Archive all' })
  await markRead.click()
  await expect.element(archive).toBeDisabled()
  expect([markRead, archive].map(button => button.element().querySelector('.spinner') !== null)).toEqual([
    true,
    false,
  ])
})

test('a run that failed before it had a conversation shows its failure, without a link', async () => {
  await openHome([
    newTodo({ id: 'early', runStatus: 'FAILED' }),
    newTodo({ id: 'late', runStatus: 'FAILED', projectId: 'project' }),
  ])
  await expect.poll(() => page.getByText('Failed', { exact: true }).elements()).toHaveLength(2)
  // The label shows on both to-dos, but it is a button on just one of them, the one whose
  // projectId gives it a conversation to open.
  expect(page.getByRole('button', { name: 'Failed', exact: true }).elements()).toHaveLength(1)
})

test('a meeting that only the server knows can be edited too', async () => {
  const startTime = new Date(Date.now() + 60_000).toISOString()
  await openHome([newTodo({ kind: 'calendar', text: 'Plan the garden', startTime })])
  await page.getByRole('button', { name: /^Plan the garden/ }).click()
  await expect.element(page.getByRole('button', { name: 'Edit', exact: true })).toBeVisible()
})

test('only visible to-dos are drawn, and the keyboard reaches all of them', async () => {
  // Each to-do is one second older than the one before, which gives the list a definite order with
  // Task 0 as the newest. The oldest is about eight minutes old, still recent enough to show.
  await openHome(
    Array.from({ length: 500 }, (_, index) =>
      newTodo({ id: `todo-${index}`, text: `Task ${index}` }, index * 1000),
    ),
  )
  await expect.element(page.getByText('Task 0', { exact: true })).toBeVisible()
  // The exact number depends on the row heights and on how many rows beyond the visible area are
  // drawn. The limit just has to be far below 500.
  expect(document.querySelectorAll('article').length).toBeLessThan(40)
  await page.getByText('Task 0', { exact: true }).click()
  for (let press = 0; press < 30; press++) await userEvent.keyboard('{ArrowDown}')
  await expect.element(page.getByRole('heading', { name: 'Task 30' })).toBeVisible()
  // The space after the number keeps Task 300 and its like from matching.
  await expect.element(page.getByRole('button', { name: /^Task 30 / })).toHaveFocus()
})

test('after a to-do is completed, the focus moves to the next one, even if the first stays visible or was the last', async () => {
  const texts = ['Answer Ben', 'Call Ada', 'Book a room']
  const todos = texts.map((text, index) => newTodo({ id: text, text }, index * 1000))
  await openHome(todos, { homeTodoUpdate: () => success({ failed: [] }) })
  // Uses the space bar on the focused checkbox, so that the focus is on the very row that may
  // disappear.
  const tick = async (text: string) => {
    const box = page.getByRole('checkbox', { name: `Done: ${text}` })
    await expect.element(box).toBeVisible()
    ;(box.element() as HTMLElement).focus()
    await userEvent.keyboard(' ')
  }
  const completed = page.getByRole('button', { name: 'Done', exact: true })
  await tick('Answer Ben')
  await completed.click()
  await expect.element(page.getByRole('checkbox', { name: 'Done: Answer Ben' })).toBeChecked()
  // The completed to-dos are shown now, so this row does not disappear. The focus still has to
  // move on to the next open one.
  await tick('Call Ada')
  await expect.element(page.getByRole('button', { name: /^Book a room/ })).toHaveFocus()
  await completed.click()
  // The completed to-dos are hidden again, and this is the last open one. With no row left to take
  // the focus, it goes to the button that shows them.
  await tick('Book a room')
  await expect.element(completed).toHaveFocus()
})

test('a double click affects only one to-do, and not the next one that moves below the pointer', async () => {
  const todos = ['Answer Ben', 'Call Ada', 'Book a room'].map((text, index) =>
    newTodo({ id: text, text }, index * 1000),
  )
  // Gets one entry per update that reaches the bridge, so a second click that slipped through
  // would add one, such as "Call Ada: completed" right after the first.
  const changed: string[] = []
  await openHome(todos, {
    homeTodoUpdate: ({ todoId, status }: { todoId: string; status: string }) => {
      changed.push(`${todoId}: ${status}`)
      return success({ failed: [] })
    },
  })
  /** The second click comes when another to-do has moved to the same place. */
  const doubleClick = async (button: Locator, next: string) => {
    await expect.element(button).toBeVisible()
    const { x, y, width, height } = button.element().getBoundingClientRect()
    const below = () => document.elementFromPoint(x + width / 2, y + height / 2)
    await button.click()
    // Waits until the next to-do has moved under the same point, which was measured before the
    // click. A second click sent earlier would hit the old row and prove nothing.
    await expect.poll(() => below()?.closest('li, section')?.textContent).toContain(next)
    // detail is the click count, which browsers set to 2 for the second click of a double click. A
    // single click is still accepted in the same place, as the last step with "Book a room" shows.
    below()?.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: 2 }))
  }
  await doubleClick(page.getByRole('checkbox', { name: 'Done: Answer Ben' }), 'Call Ada')
  await page.getByRole('button', { name: /^Call Ada/ }).click()
  await doubleClick(page.getByRole('button', { name: 'Dismiss' }), 'Book a room')
  await page.getByRole('checkbox', { name: 'Done: Book a room' }).click()
  await expect
    .poll(() => changed)
    .toEqual(['Answer Ben: completed', 'Call Ada: dismissed', 'Book a room: completed'])
})

test('the focus stays on a to-do that the assistant moves to another category', async () => {
  const todos = ['Answer Ben', 'Call Ada'].map((text, index) => newTodo({ id: text, text }, index * 1000))
  await openHome(todos)
  // A locator searches anew at each use, so the last check finds the row in its new section.
  const todo = page.getByRole('button', { name: /^Answer Ben/ })
  await todo.click()
  const shell = useNativeAgentShellStore()
  shell.todos = shell.todos.map(each => (each.id === 'Answer Ben' ? { ...each, category: 'other' } : each))
  await expect.element(page.getByRole('heading', { name: 'other' }).first()).toBeVisible()
  await expect.element(todo).toHaveFocus()
})

test('the focus moves to the heading when the preview closes together with the pressed button', async () => {
  await openHome([newTodo()], { homeTodoUpdate: () => success({ failed: [] }) })
  await page.getByRole('button', { name: /^Answer Ben/ }).click()
  const done = page.getByRole('button', { name: 'Mark as done' })
  await expect.element(done).toBeVisible()
  ;(done.element() as HTMLElement).focus()
  // This is the only to-do, so there is no next row that could take the focus from the button.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('heading', { level: 1 })).toHaveFocus()
})

test('Escape closes the preview from its row and from its text, but not from the composer', async () => {
  await openHome()
  const row = page.getByRole('button', { name: /^Answer Ben/ })
  const preview = page.getByRole('region', { name: 'Details' })
  const box = page.getByRole('textbox', { name: 'Message to the agent' })
  await row.click()
  // Escape in the composer must leave the preview open. If it did not, the click on the heading
  // inside the preview would fail.
  await box.click()
  await userEvent.keyboard('{Escape}')
  await preview.getByRole('heading', { level: 3 }).click()
  await userEvent.keyboard('{Escape}')
  await expect.element(preview).not.toBeInTheDocument()
  await expect.element(row).toHaveFocus()
  // Enter works without another click, because closing the preview put the focus back on the row.
  await userEvent.keyboard('{Enter}')
  await expect.element(preview).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(preview).not.toBeInTheDocument()
})

test('a request to show a skill replaces unsaved categories only if the user agrees', async () => {
  await openHome()
  const shell = useNativeAgentShellStore()
  await page.getByRole('button', { name: 'Manage your to-dos' }).click()
  const name = page.getByRole('textbox', { name: 'Name' })
  await name.fill('Reading')
  const question = page.getByRole('alertdialog')
  // The order matters: keeping leaves the draft in place for the second round, while discarding
  // closes the form and lets the requested dialog open.
  for (const [answer, isKept] of [
    ['Keep editing', true],
    ['Discard', false],
  ] as const) {
    shell.openSkillsManagerAfterInstall('sandbox:tides')
    await question.getByRole('button', { name: answer }).click()
    await expect.poll(() => name.elements().length).toBe(isKept ? 1 : 0)
  }
  await expect.element(page.getByRole('dialog', { name: 'Skills and automations' })).toBeVisible()
})

test('the banner of the campaign reports that its page could not be opened, and the focus stays on the screen', async () => {
  await openHome()
  await useAugustCampaignStore().refresh()
  // openMembership answers false in openHome, which is how the banner learns that the page did not
  // open.
  await page.getByRole('button', { name: 'See the plans' }).click()
  await expect.element(page.getByText(/^The page could not be opened/)).toBeVisible()

  page.getByRole('button', { name: 'Dismiss' }).element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('heading', { level: 1 })).toHaveFocus()
})
