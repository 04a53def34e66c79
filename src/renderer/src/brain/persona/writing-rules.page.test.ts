/*
 * Drives the section of writing rules in a real browser, by mouse, keyboard and input method,
 * against a simulated backend. showRules mounts the section and returns the texts and ids that
 * reached the bridge, so that a test can compare them with what the user sees. Its rows and
 * visibility are reactive: a deletion shrinks the list, and reopen unmounts and mounts the
 * section. What survives a reopen must therefore live outside the component.
 */
import { expect, test } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import WritingRulesSection from './writing-rules.vue'

const RULES = [
  { id: 'tone', value: 'Short paragraphs', source: 'auto' },
  { id: 'dates', value: 'Write 3 May', source: 'user' },
]
const ok = { success: true, data: true } as const
const refused = { success: false, error: { message: 'HTTP 500' } } as const

/**
 * The exact match keeps "Add" apart from "Add a rule", whose name contains it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = page.getByRole('textbox')

type Answer = typeof ok | typeof refused

const showRules = (rows = RULES, answers: (Answer | Promise<Answer>)[] = []) => {
  const added: string[] = []
  const deleted: string[] = []
  // Shallow, so a change of the rows shows only when the whole array is replaced, as the deletion
  // below does.
  const shown = shallowReactive({ isShown: true, rows })
  const { push } = openPageBridge({
    emailBrain: {
      addWritingRule({ text }) {
        added.push(text)
        // Answers are used up in order, and later calls succeed. A promise in the list keeps its
        // request open until the test resolves it.
        return answers.shift() ?? ok
      },
      deleteWritingRule({ itemId }) {
        deleted.push(itemId)
        shown.rows = shown.rows.filter(({ id }) => id !== itemId)
        return ok
      },
    },
    tracking: { event: () => ok },
    log: { forward: () => ok },
  })
  showComponent(() => (shown.isShown ? h(WritingRulesSection, { rows: shown.rows }) : null))
  return {
    added,
    deleted,
    shown,
    signOut: () => push('auth', 'onLoggedOut', { reason: 'user_initiated' }),
    /** Closes and opens the page, as when the user looks something up in another mode. */
    async reopen(): Promise<void> {
      for (const isShown of [false, true]) {
        shown.isShown = isShown
        // Vue renders once per tick. Without this wait, hiding and showing would merge into one
        // render, and the section would never be unmounted.
        await nextTick()
      }
    },
  }
}

test('Enter sends a rule, but not in an input method, with Shift or for an empty text', async () => {
  const { added } = showRules([])
  await expect.element(page.getByText(/^There are no rules yet/)).toBeVisible()
  await button('Add a rule').click()
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard(' {Enter}')
  await expect.element(field).toHaveValue(' ')

  // A composition is begun through the DevTools protocol. Browsers report key code 229 for a key
  // that the input method handles, so this Enter confirms the characters and must not send the
  // rule.
  await cdp().send('Input.imeSetComposition', { text: 'jian', selectionStart: 4, selectionEnd: 4 })
  await cdp().send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Enter', windowsVirtualKeyCode: 229 })
  await cdp().send('Input.insertText', { text: '简短' })
  await expect.element(field).toHaveValue(' 简短')
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}')
  await expect.element(field).toHaveValue(' 简短\n')
  // Covers all three cases at once: the blank text, the Enter of the input method and the line
  // break with Shift.
  expect(added).toEqual([])

  await userEvent.keyboard('友好{Enter}')
  await expect.element(button('Add a rule')).toHaveFocus()
  // The text goes out as typed, with its leading space and its line break.
  expect(added).toEqual([' 简短\n友好'])
})

test('a half-written rule survives leaving the page, but not signing out', async () => {
  const { reopen, signOut } = showRules()
  await button('Add a rule').click()
  await userEvent.keyboard('Never write')
  await reopen()
  await expect.element(field).toHaveValue('Never write')
  await button('Cancel').click()
  await expect.element(button('Add a rule')).toHaveFocus()
  // Cancel drops the draft, so reopening does not bring the field back.
  await reopen()
  await expect.element(field).not.toBeInTheDocument()

  await button('Add a rule').click()
  await userEvent.keyboard('My salary')
  // The sign-out arrives while the field is still open with its text; the draft must be gone when
  // the page opens again.
  signOut()
  await reopen()
  await expect.element(field).not.toBeInTheDocument()
})

// The locators in the table look for their element when they are awaited, so they can be created
// before anything is mounted.
test.for([
  ['ends with the answer', ok, button('Add a rule')],
  ['tells a failure', refused, page.getByRole('alert')],
] as const)(
  'a rule that is being sent is not offered again when its page reopens, and %s',
  async ([, outcome, shown]) => {
    const answer = Promise.withResolvers<Answer>()
    const { added, reopen } = showRules(RULES, [answer.promise])
    await button('Add a rule').click()
    await userEvent.keyboard('Be brief{Enter}')
    // The request must have left before the page closes; otherwise this would test a draft instead
    // of a rule on its way.
    await expect.poll(() => added).toEqual(['Be brief'])
    await reopen()
    await expect.element(page.getByRole('status')).toBeVisible()
    expect(field.elements()).toEqual([])
    answer.resolve(outcome)
    await expect.element(shown).toBeVisible()
  },
)

test('a rule that is begun after another was added survives leaving the page too', async () => {
  const { added, reopen } = showRules()
  await button('Add a rule').click()
  await userEvent.keyboard('Be brief{Enter}')
  await expect.element(button('Add a rule')).toHaveFocus()
  // The focus is back on "Add a rule", so Enter presses it and opens an empty field.
  await userEvent.keyboard('{Enter}')
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('Never write')
  await reopen()
  await expect.element(field).toHaveValue('Never write')
  expect(added).toEqual(['Be brief'])
})

test('a refused rule stays in the field for another try', async () => {
  const { added } = showRules(RULES, [refused])
  await button('Add a rule').click()
  await field.fill('No exclamation marks')
  await button('Add').click()
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('The rule could not be added. Try again later.')
  await button('Try again').click()
  await expect.element(field).toHaveValue('No exclamation marks')
  await button('Add').click()
  await expect.element(button('Add a rule')).toBeVisible()
  // Two calls, one for each click on "Add": "Try again" brings back the field with its text but
  // sends nothing itself.
  expect(added).toEqual(['No exclamation marks', 'No exclamation marks'])
})

test('the rules of the user are marked, and any rule can be deleted, also by keyboard', async () => {
  const { deleted } = showRules()
  const rules = page.getByRole('listitem')
  await expect.element(rules.nth(1).getByText('Added by you')).toBeVisible()
  expect(rules.nth(0).getByText('Added by you').elements()).toEqual([])
  await rules.nth(1).getByRole('button', { name: 'Forget' }).click()
  await expect.element(button('Cancel')).toHaveFocus()
  // The question starts on "Cancel", so a stray Enter deletes nothing; Tab moves on to the button
  // that confirms.
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(button('Correct')).toHaveFocus()
  // From "Correct" of the remaining rule, Tab and Enter open its question, and the second pair
  // confirms it. With no rules left, the focus goes to "Add a rule".
  await userEvent.keyboard('{Tab}{Enter}{Tab}{Enter}')
  await expect.poll(() => deleted).toEqual(['dates', 'tone'])
  await expect.element(button('Add a rule')).toHaveFocus()
})
