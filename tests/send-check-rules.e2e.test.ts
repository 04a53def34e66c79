/*
 * Two tests drive the dialog for the rules of the check before sending, through a real screen of
 * the application. The first comes to it from the review of an open message, tries a new rule,
 * saves it and lets the same message run into it. The second comes from the settings and saves
 * other rules behind the dialog's back, over the bridge. Both get their locators from `openScreen`
 * as functions, so a call looks at the page as it is at that moment.
 */
import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { SEND_ROUTE } from './support/queue/open-composer.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const openScreen = async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const page = () => screen.app.page()
  const rules = () => page().getByRole('dialog', { name: 'Rules of the check' })
  return { ...screen, ...composeControls(screen), rules }
}

test('a rule can be tried on the open message and saved, and applies to the next send', async () => {
  const { app, page, button, editor, rules } = await openScreen()
  const review = page().getByRole('dialog', { name: 'Check before sending' })
  await button('New mail').click()
  await page().getByRole('combobox', { name: 'To', exact: true }).fill('ada@post.example')
  await page().getByRole('textbox', { name: 'Subject' }).fill('Thursday')
  await editor().fill('The crane comes at nine.')
  await button('Check').click()
  await review.getByText('Nothing found. The message can go.').waitFor()
  await review.getByRole('button', { name: 'Rules' }).click()

  // After Enter nothing is clicked before Control+a and the typing. The name therefore lands in
  // its field only if adding a rule moves the focus there, and the heading at the end of the test
  // shows that it did.
  await rules().getByRole('button', { name: 'Add rule' }).press('Enter')
  await page().keyboard.press('Control+a')
  await page().keyboard.type('Heavy machines')
  await rules().getByRole('textbox', { name: 'Question about the message' }).fill('Does it say "crane"?')
  await rules().getByRole('button', { name: 'Use the open message' }).click()
  await rules().getByRole('button', { name: 'Try it' }).click()
  await rules().getByText('The rule would remind you.').waitFor()
  // The faults are looked for while the dialog shows a filled rule and its result, which holds
  // more than the empty form.
  expect(await findAccessibilityFaults(page())).toEqual([])
  await rules().getByRole('button', { name: 'Save' }).click()
  await rules().waitFor({ state: 'detached' })

  // The same text passed the check before the rule was saved, so a review that opens now comes
  // from the new rule. The empty request list shows that the message waits for an answer.
  await button('Send').click()
  await review.getByRole('heading', { name: 'Heavy machines' }).waitFor()
  expect(app.backend.requests.to(SEND_ROUTE)).toEqual([])
})

test('rules that were changed in another window are not overwritten, and each Escape closes one layer', async () => {
  const { page, rules } = await openScreen()
  const settings = page().getByRole('dialog', { name: 'Settings' })
  await page().keyboard.press('Control+,')
  await settings.getByRole('button', { name: 'Internal', exact: true }).click()
  const opener = settings.getByRole('button', { name: 'Rules', exact: true })
  await opener.press('Enter')
  await rules().getByRole('button', { name: 'Edit: A promise needs a date' }).click()
  const name = rules().getByRole('textbox', { name: 'Name' })
  // The edit has to be there, unsaved, before the other save, or there would be no text to lose.
  await name.fill('My own words')

  // A save over the bridge does what another window would do: the dialog still holds the rules it
  // read before. A failed read gives false, so the test stops at the next expectation and not
  // later at a missing alert.
  const isSavedElsewhere = await page().evaluate(async () => {
    const stored = await vedovudBridge.sendCheck.getRules()
    if (!stored.success) return false
    const { rules: _, ...rest } = stored.data
    return (await vedovudBridge.sendCheck.saveRules({ ...rest, customRules: [] })).success
  })
  expect(isSavedElsewhere).toBe(true)
  await rules().getByRole('button', { name: 'Save' }).click()
  await rules().getByRole('alert').getByText('changed somewhere else').waitFor()
  // The refused save keeps the typed text. It goes away with Reload, which closes the form.
  expect(await name.inputValue()).toBe('My own words')
  await rules().getByRole('alert').getByRole('button', { name: 'Reload' }).click()
  await name.waitFor({ state: 'detached' })

  // Waiting for the dialog to go before the second Escape ties one key press to one layer. In
  // between, the focus must be back on the button that opened the rules.
  await page().keyboard.press('Escape')
  await rules().waitFor({ state: 'detached' })
  expect(await settings.locator(':focus').textContent()).toContain('Rules')
  await page().keyboard.press('Escape')
  await settings.waitFor({ state: 'detached' })
})
