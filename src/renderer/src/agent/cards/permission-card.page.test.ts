/*
 * Mounts the permission card in a browser page and checks which replies it sends and what it shows
 * afterwards. `show` wraps the arguments in a tool call, records the arguments of each reply, and
 * returns the reactive props, so that a test can deliver the outcome later through
 * `state.message`. The locators are resolved at each use, so they are shared even though each test
 * mounts its own card.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { toolResult } from '#tests/support/agent/example-messages.ts'
import { holdEnter } from '#tests/support/page/hold-enter.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import PermissionCard from './permission-card.vue'

// The cards here share the call id `c1`, so a reason stored by one test would otherwise appear in
// the next.
beforeEach(() => localStorage.clear())

const show = (args: unknown, more: Record<string, unknown> = {}) => {
  const replies: unknown[] = []
  // Only top-level keys are reactive, so a test has to assign a whole new value, as with
  // `state.message = result`.
  const state = shallowReactive<Record<string, unknown>>({
    toolCall: { id: 'c1', function: { name: 'permission', arguments: JSON.stringify(args) } },
    onReply: (...reply: readonly unknown[]) => replies.push(reply),
    ...more,
  })
  showComponent(() => h(PermissionCard, state as never))
  return { replies, state }
}
const card = page.getByRole('region', { name: 'Permission' })
const button = (name: string) => card.getByRole('button', { name, exact: true })

/** Also clicks a button with `aria-disabled`. */
const press = (name: string) => button(name).click({ force: true })

test('the first reply counts, and the card then shows the outcome', async () => {
  const { replies, state } = show({ permission: 'archive', patterns: ['old/*', 5], request_id: 'r1' })
  await expect.element(card.getByText('Allow the agent to archive? old/*')).toBeVisible()
  // The double click and the two presses make four attempts to reply, and only the first may get
  // through.
  await button('Allow once').dblClick()
  for (const name of ['Always allow', 'Reject']) await press(name)
  expect(replies).toEqual([['r1', 'once']])
  await expect.element(card.getByRole('textbox')).not.toBeInTheDocument()
  // A reply of the agent's tool becomes a word, and other text shows as it is. The last case has a
  // valid reply too, but its message type marks an error, so the raw content shows.
  for (const [result, text] of [
    [toolResult('c1', { reply: 'always' }), 'Allowed'],
    [toolResult('c1', { reply: 'reject' }), 'Rejected'],
    [toolResult('c1', 'The turn was stopped.'), 'The turn was stopped.'],
    [toolResult('c1', { reply: 'once' }, { messageType: 'opencode_tool_error' }), '{"reply":"once"}'],
  ] as const) {
    state.message = result
    await expect.element(card.getByRole('status')).toHaveTextContent(text)
  }
  await expect.element(button('Allow once')).not.toBeInTheDocument()
})

test('the second click of a double click does not allow the next request', async () => {
  const { replies } = show({ permission: 'delete' })
  await expect.element(button('Allow once')).toBeVisible()
  // A `detail` of 2 marks the second click of a double click. It arrives here without a first one,
  // as it does when the card appears under the pointer between the two clicks.
  const secondClick = new MouseEvent('click', { bubbles: true, cancelable: true, detail: 2 })
  button('Allow once').element().dispatchEvent(secondClick)
  expect(replies).toEqual([])
  await button('Allow once').click()
  // Without a `request_id` in the arguments, the reply carries the id of the tool call.
  expect(replies).toEqual([['c1', 'once']])
})

test('a rejection can include a message, and Enter does not send it while an input method is composing', async () => {
  const { replies } = show({ scope: 'this_request' })
  await expect.element(card.getByText('Allow the agent to run this action?')).toBeVisible()
  await expect.element(button('Always allow')).not.toBeInTheDocument()
  button('Reject').element().focus()
  const reason = card.getByRole('textbox')
  // The Enter that presses Reject moves the focus to the text field while it is still held. It
  // must not send the empty reason as well, which the check for no replies below also covers.
  await holdEnter(() => expect.element(reason).toHaveFocus())
  await userEvent.keyboard(' Only the oldest ')
  reason
    .element()
    .dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing: true, bubbles: true }))
  expect(replies).toEqual([])
  await userEvent.keyboard('{Enter}')
  // The spaces typed around the reason are removed before it is sent.
  expect(replies).toEqual([['c1', 'reject', 'Only the oldest']])
})

test('an unfinished reason for a rejection is still there when the user comes back', async () => {
  show({ permission: 'archive' })
  await button('Reject').click()
  await card.getByRole('textbox').fill('Only the old')
  // The first card stays on the page, so the field of the second one is `nth(1)`. It is open
  // without another press on Reject.
  show({ permission: 'archive' })
  await expect.element(card.getByRole('textbox').nth(1)).toHaveValue('Only the old')
})

test('a card that can no longer be answered has no active buttons', async () => {
  const { replies } = show([], { readOnly: true })
  // The presses are forced, because a normal click would wait for a disabled button to become
  // enabled.
  for (const name of ['Allow once', 'Always allow', 'Reject']) await press(name)
  expect(replies).toEqual([])
  await expect.element(card.getByRole('textbox')).not.toBeInTheDocument()
})
