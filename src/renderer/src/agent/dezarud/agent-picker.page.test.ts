/*
 * Drives the picker in a real page, with the keyboard, the mouse and events pushed from the main
 * process. A small parent component holds the selection, as the picker reports a choice and
 * expects to get it back as a prop. The tests steer the picker through the parent's state and
 * through the answer of the agent directory, which they replace, hold back or let fail. What they
 * check is the visible menu, the focus, the reported choices and the number of requests.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import type { DezarudChatAgent } from '#shared/types/dezarud.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import AgentPicker from './agent-picker.vue'
import type { DezarudAgentChoice } from './conversation-agent.ts'

const agentNamed = (displayName: string, more: Partial<DezarudChatAgent> = {}): DezarudChatAgent => ({
  id: displayName,
  serverId: 'srv',
  serverSlug: 'studio',
  serverName: 'Ellison & Partner',
  displayName,
  description: '',
  runtime: 'cloud',
  status: '',
  ...more,
})
const DESK = agentNamed('Drawing desk', { description: 'Looks up plans' })
const OFFICE = agentNamed('Site office', { serverName: 'Boathouse', runtime: 'ostrevel', status: 'offline' })

/**
 * Only the beginning is matched, so the locator still finds the button after another agent was
 * chosen.
 */
const toggle = page.getByRole('button', { name: /^Choose the agent: / })
const menu = page.getByRole('dialog', { name: 'Choose the agent' })
const press = (keys: string) => userEvent.keyboard(keys)

type Answer = IpcResult<Readonly<{ ownerId: string; agents: readonly DezarudChatAgent[] }>>

const showPicker = async (more: { selected?: DezarudChatAgent; top?: number } = {}) => {
  await page.viewport(600, 600)
  // The answer is read from this object at each request, so a test can replace it after the picker
  // is mounted.
  const directory = { answer: { success: true, data: { ownerId: 'ada', agents: [DESK, OFFICE] } } as Answer }
  const askForAgents = vi.fn(async () => directory.answer)
  const { push } = openPageBridge({ nativeAgent: { dezarudChatAgents: askForAgents } })
  // The render function below reads these fields, so writing one of them renders the picker again
  // with the new props or position.
  const state = shallowReactive({ selected: more.selected ?? null, disabled: false, top: more.top ?? 40 })
  const choices: (DezarudAgentChoice | null)[] = []
  const focusLosses: unknown[] = []
  // Focus events bubble up from the picker to the wrapper. A move between two elements inside is
  // ignored, while a focus that goes nowhere has no related target and is recorded as a loss.
  const onFocusout = ({ currentTarget, relatedTarget }: FocusEvent) => {
    const isInside = relatedTarget instanceof Node && (currentTarget as Element).contains(relatedTarget)
    if (!isInside) focusLosses.push(relatedTarget)
  }
  showComponent(() =>
    h(
      'div',
      {
        style: { position: 'fixed', left: '40px', top: `${state.top}px`, inlineSize: '200px' },
        onFocusout,
      },
      h(AgentPicker, {
        selected: state.selected,
        disabled: state.disabled,
        // The choice is handed back as the selected agent. Without this the toggle would go on
        // showing the former one.
        onSelect(choice: DezarudAgentChoice | null) {
          choices.push(choice)
          state.selected = choice?.agent ?? null
        },
      }),
    ),
  )
  return { state, choices, focusLosses, directory, askForAgents, push }
}

test('an agent can be found and chosen with the keyboard alone, and the focus always counts as inside the picker', async () => {
  const { choices, focusLosses } = await showPicker()
  toggle.element().focus()
  await press('{Enter}')
  await expect.element(menu.getByRole('textbox')).toHaveFocus()
  await expect.element(menu.getByRole('button', { name: /^Vedovud Agent/, pressed: true })).toBeVisible()
  // The site office is found by its server name "Boathouse", in spite of the spaces around the
  // query and its capitals.
  await press(' BOATHOUSE ')
  await expect.element(menu.getByRole('button', { name: /^Drawing desk/ })).not.toBeInTheDocument()
  const office = menu.getByRole('button', { name: /^Site office/ })
  await expect.element(office).toMatchTextContent(/Offline/)
  // Shift+Tab wraps from the text box to the last button. Three Tabs then make a full circle back
  // to the same button, where Enter chooses it.
  await press('{Shift>}{Tab}{/Shift}')
  await expect.element(office).toHaveFocus()
  await press('{Tab}{Tab}{Tab}{Enter}')
  await expect.element(menu).not.toBeInTheDocument()
  expect(choices).toEqual([{ ownerId: 'ada', agent: OFFICE }])
  await expect.element(toggle).toHaveFocus()
  await expect.element(toggle).toMatchTextContent(/Offline/)
  // This also covers the closing of the menu, when the focus returns to the toggle.
  expect(focusLosses).toEqual([])

  await press('{Enter}')
  await expect.element(menu.getByRole('textbox')).toHaveValue('')
  // The default agent is the first stop after the text box, and is reported as null.
  await press('{Tab}{Enter}')
  expect(choices[1]).toBeNull()
})

test('agents that could not be loaded are requested again, and the default one stays', async () => {
  const { directory, askForAgents } = await showPicker()
  // Keeps the good answer before the failing one replaces it.
  const { answer } = directory
  directory.answer = { success: false, error: { message: 'away' } }
  await toggle.click()
  await expect.element(menu.getByRole('status')).toMatchTextContent(/could not be loaded/)
  await expect.element(menu.getByRole('button', { name: /^Vedovud Agent/ })).toBeEnabled()
  // An open promise keeps the loading state on screen until the test has seen it. It serves one
  // request, and a later one would get the failing answer again.
  const held = Promise.withResolvers<Answer>()
  askForAgents.mockReturnValueOnce(held.promise)
  await menu.getByRole('button', { name: 'Try again' }).click()
  await expect.element(menu.getByRole('status')).toMatchTextContent(/Loading/)
  await expect.element(menu.getByRole('textbox')).toHaveFocus()
  held.resolve(answer)
  await expect.element(menu.getByRole('button', { name: /^Drawing desk/ })).toBeVisible()
  await menu.getByRole('textbox').fill('nobody')
  await expect.element(menu.getByRole('status')).toHaveTextContent('No agents found')
  await press('{Escape}')
  await expect.element(menu).not.toBeInTheDocument()
  await expect.element(toggle).toHaveFocus()
})

test('the state of an agent that can go offline is checked while the menu is closed, also after a sign-in and when the user is back', async () => {
  const { state, directory, askForAgents, push } = await showPicker({ selected: DESK })
  // The selected agent runs in the cloud, so a closed menu has no reason to ask for its state.
  expect(askForAgents).not.toHaveBeenCalled()
  const { answer } = directory
  directory.answer = { success: false, error: { message: 'Nobody is signed in' } }
  state.selected = OFFICE
  await expect.poll(() => askForAgents.mock.calls.length).toBe(1)
  await expect.element(toggle).toHaveTextContent('Site office')
  directory.answer = answer
  push('userCenter', 'onInfoArrived', undefined)
  await expect.element(toggle).toMatchTextContent(/Offline/)

  // Only the status differs from the selected agent. The picker has to take it from the directory,
  // as the parent still passes the old record.
  const agents = [{ ...OFFICE, status: 'online' }]
  directory.answer = { success: true, data: { ownerId: 'ada', agents } }
  window.dispatchEvent(new Event('focus'))
  await expect.element(toggle).toHaveTextContent('Site office')
})

test('a sign-out removes the agents, and ignores a late answer', async () => {
  const { askForAgents, directory, push } = await showPicker()
  // Holds the first request, so that the sign-out comes before its answer.
  const held = Promise.withResolvers<Answer>()
  askForAgents.mockReturnValueOnce(held.promise)
  await toggle.click()
  await expect.element(menu).toBeVisible()
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  await expect.element(menu).not.toBeInTheDocument()
  held.resolve(directory.answer)
  // The second request never ends. If an agent appeared now, it could only come from the late
  // answer to the first one.
  askForAgents.mockReturnValueOnce(new Promise(() => {}))
  await toggle.click()
  await expect.element(menu.getByRole('status')).toMatchTextContent(/Loading/)
  await expect.element(menu.getByRole('button', { name: /^Drawing desk/ })).not.toBeInTheDocument()
})

test('the menu opens on the side with more space, and closes when the page scrolls or the picker is disabled', async () => {
  // With the picker at 400 px in a page of 600 px, there is more space above it than below.
  const { state, directory } = await showPicker({ top: 400 })
  const agents = Array.from({ length: 40 }, (_, index) => agentNamed(`Agent ${index}`))
  directory.answer = { success: true, data: { ownerId: 'ada', agents } }
  await toggle.click()
  const last = menu.getByRole('button', { name: /^Agent 39/ })
  await expect.element(last).toBeInTheDocument()
  // The bottom edge must not pass the picker's top at 400 px, and the top edge must stay 8 px
  // inside the page. The full height of 360 px fits, and 40 agents are enough to fill it.
  const edges = () => {
    const { top, bottom, width, height } = menu.element().getBoundingClientRect()
    return { isAbove: bottom <= 400 && top >= 8, width, height }
  }
  await expect.poll(edges).toEqual({ isAbove: true, width: 340, height: 360 })
  // Scrolling the list inside the menu must leave the menu open.
  last.element().scrollIntoView()
  await expect.element(last).toBeInViewport()
  await page.viewport(340, 600)
  await expect.element(menu).not.toBeInTheDocument()
  // The resize has closed the menu, so it's opened again to be measured. In a page 340 px wide it
  // shrinks from 340 to 308 px.
  await toggle.click()
  await expect.poll(() => edges().width).toBe(308)
  state.disabled = true
  await expect.element(menu).not.toBeInTheDocument()
  await expect.element(toggle).toBeDisabled()
})
