/*
 * Works the correct and forget actions of a persona row as a user would, with the mouse, the
 * keyboard and Escape. Each test shows one row over a fake server that records every request
 * before it answers, then refuses with the given codes in turn. The recorded list therefore proves
 * both what was sent and what was not sent. Tracked events go into the same list, which shows that
 * only a success is counted.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { setDefaultBindings } from '#renderer/core/keymap/bindings.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { registerCommand } from '#renderer/core/keymap/commands.ts'
import { DEFAULT_BINDINGS } from '#renderer/core/keymap/default-bindings.ts'
import { installShortcutDispatcher } from '#renderer/core/keymap/dispatcher.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import BrainRowsLayout from './rows-layout.vue'

const ITEM = { sectionId: 'about', itemId: 'work' }
/**
 * One name stands for two buttons in turn: "Correct" first opens the prompt and then sends it, and
 * "Forget" first asks and then confirms.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = page.getByRole('textbox')

/** Shows a row. The server refuses with each of the codes in turn, then it agrees. */
const showRow = (refusals: readonly string[] = []) => {
  const heard: unknown[] = []
  const left = [...refusals]
  let held: Promise<void> | undefined
  const answer =
    <Data>(name: string, data: Data) =>
    async (request: unknown) => {
      // Recorded before the wait, so a request that is still held already counts.
      heard.push([name, request])
      await held
      // Each request uses up one code. When none are left, shift gives undefined and the server
      // agrees.
      const code = left.shift()
      return code
        ? ({ success: false, error: { message: `Refused: ${code}`, code } } as const)
        : ({ success: true, data } as const)
    }
  openPageBridge({
    emailBrain: {
      fixItem: answer('fix', { ...ITEM, itemKind: 'row', item: {} }),
      forgetItem: answer('forget', true),
    },
    tracking: {
      event(name, properties) {
        heard.push([name, properties.kind])
        return { success: true, data: true }
      },
    },
    log: { forward: () => ({ success: true, data: true }) },
  })
  // These rows never change, so the item stays on screen even after the server has agreed to
  // forget it.
  const rows = [{ id: 'work', value: 'Architect' }]
  showComponent({ render: () => h(BrainRowsLayout, { rows, sectionId: 'about' }) })
  // Must be called before the request, which reads the promise when it arrives.
  const hold = (until: Promise<void>): void => {
    held = until
  }
  return { heard, hold }
}

test('an item can be corrected by keyboard alone, only once, and the focus returns', async () => {
  const { heard, hold } = showRow()
  const server = Promise.withResolvers<void>()
  hold(server.promise)
  await userEvent.tab()
  await expect.element(button('Correct')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(field).toHaveFocus()
  // Blanks alone are no correction, so the button that sends stays disabled.
  await userEvent.keyboard('  ')
  await expect.element(button('Correct')).toBeDisabled()
  // Enter in the field starts a new line and sends nothing, as the empty list below proves.
  await userEvent.keyboard('Builds{Enter}boats ')
  expect(heard).toEqual([])
  await userEvent.tab()
  await userEvent.tab()
  // The second Enter comes while the first request is held. Only one "fix" may be recorded.
  await userEvent.keyboard('{Enter}{Enter}')
  // The focus moves to the status while the request runs, so a keyboard user does not lose their
  // place.
  await expect.element(page.getByRole('status')).toHaveFocus()
  // Escape does not abandon a correction that is under way: it is still completed and tracked
  // below.
  await userEvent.keyboard('{Escape}')
  server.resolve()
  await expect.element(button('Correct')).toHaveFocus()
  // The prompt is sent just as it was typed, with the outer blanks and the line break.
  expect(heard).toEqual([
    ['fix', { ...ITEM, prompt: '  Builds\nboats ' }],
    ['emailbrain_item_fixed', 'row'],
  ])
})

// A correction that changes nothing gets its own advice; the other code gets the general
// explanation.
test.each([
  ['fix_no_change', 'That is what it says already. Write what should be different.'],
  ['http_500', 'This could not be corrected. Try again later.'],
])('after a correction refused with %j the next one starts empty', async (code, explanation) => {
  showRow([code])
  await button('Correct').click()
  await field.fill('Builds boats')
  await button('Correct').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent(explanation)
  await expect.element(button('Try again')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  // The refused text "Builds boats" is not offered again.
  await expect.element(field).toHaveValue('')
})

test('an item is forgotten after a confirmation, and after a refusal without another one', async () => {
  const { heard } = showRow(['http_500', 'Network error: POST'])
  await button('Forget').click()
  // The focus starts on the harmless choice, so a hasty second Enter forgets nothing.
  await expect.element(button('Cancel')).toHaveFocus()
  expect(heard).toEqual([])
  await button('Forget').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent(isolate('Refused: http_500'))
  await expect.element(page.getByText('Architect')).toBeVisible()
  await button('Try again').click()
  // A network error is explained in the app's own words, unlike the first refusal, whose message
  // is shown as the server wrote it.
  await expect.element(page.getByRole('alert')).toMatchTextContent(/^No connection/)
  await button('Try again').click()
  await expect.element(button('Forget')).toHaveFocus()
  // Three requests from one confirmation: "Try again" sends at once. Only the last, which
  // succeeds, is tracked.
  expect(heard).toEqual([
    ['forget', ITEM],
    ['forget', ITEM],
    ['forget', ITEM],
    ['emailbrain_item_forgotten', 'row'],
  ])
})

test('Escape closes only the prompt or question, and nothing while an input method is active', async () => {
  showRow()
  const closedBelow: string[] = []
  setDefaultBindings(DEFAULT_BINDINGS)
  onTestFinished(installShortcutDispatcher())
  onTestFinished(
    registerCommand({
      id: CommandId.AppDismissDialog,
      category: 'global',
      titleKey: 'common.dismiss',
      run: () => void closedBelow.push('surface'),
    }),
  )
  for (const name of ['Correct', 'Forget']) {
    await button(name).click()
    await expect.element(button('Cancel')).toBeVisible()
    // Sent by hand because the event must carry the composing flag. Such an Escape belongs to the
    // input method and must leave the prompt open.
    document.activeElement?.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Escape', isComposing: true, bubbles: true }),
    )
    await expect.element(button('Cancel')).toBeVisible()
    await userEvent.keyboard('{Escape}')
    await expect.element(button(name)).toHaveFocus()
  }
  // The prompt and the question used up their Escape, so the global command did not run.
  expect(closedBelow).toEqual([])
  // With nothing open the same key reaches the command, which proves that the dispatcher was
  // listening all along.
  await userEvent.keyboard('{Escape}')
  expect(closedBelow).toEqual(['surface'])
})
