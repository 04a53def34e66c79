// What the user decides about the agent: which mail becomes a to-do, how to-dos are sorted, and what the agent can do.

import { expect, test } from 'vitest'
import { skillSchedules } from '#local-backend/ai/brain/skill-schedules.ts'
import { refusal } from '#local-backend/answers.ts'
import { inboxSettings } from '#local-backend/mail/inbox-settings.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

const SETTINGS = 'PUT /api/vu-zodar/settings'

/**
 * The screen is returned before anyone has signed in, so a test can still change what the backend
 * stores before the application reads it.
 */
const openScreen = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const agent = agentScreen(screen)
  const { page } = agent
  // Each key is awaited before the next, because a key goes to whatever has the focus at that
  // moment and the one before may have moved it.
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) await page().keyboard.press(key)
  }
  return {
    ...screen,
    ...agent,
    press,
    manage: page().getByRole('button', { name: 'Manage your to-dos' }),
    todoSettings: page().getByRole('dialog', { name: 'Manage your to-dos' }),
    skills: page().getByRole('dialog', { name: 'Skills and automations' }),
  }
}

test('mail stops becoming to-dos once the user has confirmed it and the server agrees', async () => {
  const { app, signIn, open, page, press, manage, todoSettings, outlook, ...screen } = await openScreen()
  const { faults, store } = app.backend
  // Without this, a paused schedule would also ask for attention.
  store.of(skillSchedules).delete('meeting-notes')
  const { address } = outlook.owner
  const kept = store.of(inboxSettings)
  // The Outlook mailbox is excluded before the sign-in. Its own switch must therefore show as off
  // later, while the main switch is on.
  kept.set({ ...kept.get(), triage_disabled_accounts: [`Outlook-${address}`] })
  await signIn()
  await open()
  await manage.click()
  const sorting = todoSettings.getByRole('switch', { name: 'Turn my mail into to-dos' })
  const question = page().getByRole('alertdialog', { name: 'Stop turning your mail into to-dos?' })
  // The attribute is text, so the comparisons below use 'true' and 'false' in quotes.
  const isOn = () => sorting.getAttribute('aria-checked')

  await sorting.click()
  await question.waitFor()
  expect(await findAccessibilityFaults(page())).toEqual([])
  // Escape answers the question with no. The switch is clicked again afterwards, now with a
  // refusal planned for the save that follows the confirmation.
  await press('Escape')
  await question.waitFor({ state: 'detached' })
  faults.plan(SETTINGS, { answer: refusal(400, 'invalid_request') })
  await sorting.click()
  await question.getByRole('button', { name: 'Turn off' }).click()
  await todoSettings.getByText('The change could not be saved').waitFor()
  // After the refusal both sides must agree: the switch still shows on, and the stored setting was
  // not changed.
  expect([await isOn(), kept.get().auto_sort_enabled]).toEqual(['true', true])
  // The button carries a description only while mail is not turned into to-dos, so here there must
  // be none. The end of the test expects the opposite.
  expect(await manage.getAttribute('aria-description')).toBe(null)

  const mailbox = todoSettings.getByRole('switch', { name: address })
  expect(await mailbox.getAttribute('aria-checked')).toBe('false')
  // Turning the mailbox on takes its key out of the stored list, which is empty afterwards. This
  // save also shows that the refusal was used up.
  await mailbox.click()
  await expect.poll(() => kept.get().triage_disabled_accounts).toEqual([])
  // The main switch can be marked as disabled for a while after a change, so the test waits for
  // that mark to go before it clicks again.
  await expect.poll(() => sorting.getAttribute('aria-disabled')).toBe(null)

  // A click on a notice shows its mail. The dialog is hidden meanwhile, and the question closes.
  await sorting.click()
  await question.waitFor()
  const { id: emailId } = outlook.deliver({ subject: 'Look at this' })
  await screen.clickNotification({ accountId: outlook.accountId, emailId })
  await screen.readingPane().getByRole('heading', { name: 'Look at this' }).waitFor()
  // These two checks do not wait, so they come after the heading of the mail has appeared.
  expect([await todoSettings.isVisible(), await question.isVisible()]).toEqual([false, false])
  // Going back to the agent brings the dialog back without a click on its button, but the question
  // has to be asked anew.
  await open()
  await sorting.click()
  await question.getByRole('button', { name: 'Turn off' }).click()
  await expect.poll(isOn).toBe('false')
  await press('Escape')
  await todoSettings.waitFor({ state: 'detached' })
  await expect.poll(() => manage.getAttribute('aria-description')).toMatch(/not turned into to-dos/)
})

test('Escape closes the topmost thing, asks before it drops changes, and does not close the composer', async () => {
  const { signIn, page, press, manage, todoSettings, skills } = await openScreen()
  await signIn()
  // Buttons are pressed with Enter here, which puts the focus on them first. The test later relies
  // on the focus coming back to such a button.
  await page().getByRole('button', { name: 'New mail', exact: true }).press('Enter')
  const subject = page().getByRole('textbox', { name: 'Subject' })
  // This draft stays in the composer during the whole test. The last line reads it again to show
  // that no Escape has reached it.
  await subject.fill('Written before')
  await page().getByRole('button', { name: 'Vedovud Agent', exact: true }).press('Enter')
  await manage.press('Enter')

  const names = todoSettings.getByRole('textbox', { name: 'Name', exact: true })
  const promptField = todoSettings.getByRole('textbox', {
    name: 'What should be different about this category?',
  })
  const question = todoSettings.getByRole('alertdialog', { name: 'Discard your changes to the categories?' })
  await todoSettings
    .getByRole('button', { name: /rewrite this category/ })
    .first()
    .press('Enter')
  await promptField.waitFor()
  // The first Escape closes just the field for the prompt. The dialog below stays open, as its
  // name fields are used next.
  await press('Escape')
  await promptField.waitFor({ state: 'detached' })
  await names.first().focus()
  // End puts the caret behind the name, so that typing turns "Upcoming" into "Upcoming soon".
  await press('End')
  await page().keyboard.type(' soon')
  // With a changed name Escape asks instead of closing. The second Escape closes only the
  // question, and the typed text must still be there.
  await press('Escape')
  await question.waitFor()
  await press('Escape')
  await question.waitFor({ state: 'detached' })
  expect(await names.first().inputValue()).toBe('Upcoming soon')

  // Leaving through another button must ask as well. Shift+Tab moves from the button focused first
  // to the one before it, and Enter there drops the changes and lets the skills open.
  await todoSettings.getByRole('button', { name: /^Paused skills/ }).press('Enter')
  await question.waitFor()
  await press('Shift+Tab', 'Enter')
  await skills.getByText('Meeting notes', { exact: true }).waitFor()
  await press('Escape')
  await skills.waitFor({ state: 'detached' })
  // The next Enter goes to whatever has the focus, so it opens the dialog again only if the focus
  // is back on this button.
  await expect.poll(() => manage.evaluate(button => button.matches(':focus'))).toBe(true)
  await press('Enter')
  // The old name shows that the change was really dropped and not just hidden.
  await expect.poll(() => names.first().inputValue()).toBe('Upcoming')
  await press('Escape')
  await todoSettings.waitFor({ state: 'detached' })

  // No dialog is open any more, so this Escape has nothing to close. The draft must survive it
  // too.
  await press('Escape')
  await page().getByRole('button', { name: 'Mail', exact: true }).press('Enter')
  await expect.poll(() => subject.inputValue()).toBe('Written before')
})

test('a skill that is made in a conversation is then among the user’s skills', async () => {
  const { signIn, open, page, transcript, skills } = await openScreen()
  await signIn()
  await open()
  await page().getByRole('button', { name: 'Skills', exact: true }).click()
  await skills.getByRole('button', { name: 'New skill' }).click()
  // "New skill" leads into a conversation, and the skill joins the list only when the user accepts
  // it there.
  await transcript().getByRole('button', { name: 'Add to my skills' }).click()
  await skills.getByText('Bridge watch', { exact: true }).waitFor()
  expect(await findAccessibilityFaults(page())).toEqual([])
})
