// Skills that run by themselves: at times in any time zone, or for certain mail.

import { expect, test } from 'vitest'
import { conditionWork } from '#local-backend/ai/brain/email-skills.ts'
import { skillSchedules } from '#local-backend/ai/brain/skill-schedules.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

/**
 * Opens the dialog over a half-written mail, whose subject the first test reads again at the end
 * to see that nothing was lost.
 */
const openSkills = async () => {
  // A fixed zone makes the suggested one predictable on every machine, and it differs from the
  // zone chosen later.
  const screen = await createMailScreen({ messagesPerMailbox: 1 }, { TZ: 'America/New_York' })
  const { app, signIn } = screen
  await signIn()
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) await app.page().keyboard.press(key)
  }
  // The composer stays open behind the dialog.
  await app.page().getByRole('button', { name: 'New mail', exact: true }).press('Enter')
  const subject = app.page().getByRole('textbox', { name: 'Subject' })
  await subject.fill('Written before')
  await agentScreen(screen).open()
  await app.page().getByRole('button', { name: 'Skills', exact: true }).press('Enter')
  const dialog = app.page().getByRole('dialog', { name: 'Skills and automations' })
  // The exact match keeps a name from also finding rows in which it is only part of a longer text.
  const row = (name: string) =>
    dialog.locator('[data-row-key]').filter({ has: app.page().getByText(name, { exact: true }) })
  return { ...screen, store: app.backend.store, press, subject, dialog, row }
}

test('a weekly run in another time zone can be set with the keyboard alone', async () => {
  const { app, store, press, subject, dialog, row } = await openSkills()
  const invoices = row('Invoices')
  const editor = invoices.getByRole('group', { name: 'Schedule' })
  const zone = editor.getByRole('button', { name: 'Change the time zone' })
  await invoices.getByRole('button', { name: 'By schedule' }).press('Enter')
  await expect.poll(() => zone.innerText()).toMatch(/New York/)
  expect(await findAccessibilityFaults(app.page())).toEqual([])

  // The keys go to whatever has the focus, so their order follows the order of the fields: weekly,
  // then Wednesday by its first letter, then on to the time.
  await press('ArrowDown', 'Tab', 'w', 'Tab')
  await app.page().keyboard.type('0705AM')
  await zone.press('Enter')
  await app.page().keyboard.type('kolkata')
  await press('Enter')
  await expect.poll(() => zone.innerText()).toMatch(/Kolkata/)
  // Each press closes one thing, and unsaved changes are not lost without a question.
  const question = app.page().getByRole('alertdialog')
  // The first Escape asks about the unsaved changes and the second closes only that question, so
  // the editor is still there to be saved.
  await press('Escape')
  await question.waitFor()
  await press('Escape')
  await question.waitFor({ state: 'detached' })
  await editor.getByRole('button', { name: 'Save' }).press('Enter')

  // `\s` also matches the narrow no-break space that some locale data puts before AM.
  const nextRun = invoices.getByText(/^Next run: Wed, .* 7:05\sAM GMT\+5:30$/)
  await nextRun.waitFor()
  // The time is stored as the wall clock of the chosen zone and not converted: 7:05 on Wednesday
  // becomes minute 5, hour 7, any day, any month, weekday 3, with the zone beside it.
  expect(store.of(skillSchedules).get('invoices')).toMatchObject({
    config: { value: '5 7 * * 3' },
    timeZone: 'Asia/Kolkata',
    emailDelivery: false,
  })
  await invoices.getByRole('button', { name: 'Change the schedule' }).press('Enter')
  expect(await editor.getByLabel('Time', { exact: true }).inputValue()).toMatch(/^7:05\sAM$/)
  // Nothing was changed this time, so one Escape closes the editor without a question.
  await press('Escape')
  await editor.waitFor({ state: 'detached' })

  await row('Meeting notes').getByRole('button', { name: 'Resume' }).press('Enter')
  await row('Meeting notes')
    .getByText(/^Next run: /)
    .waitFor()
  await press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await app.page().getByRole('button', { name: 'Mail', exact: true }).press('Enter')
  await expect.poll(() => subject.inputValue()).toBe('Written before')
})

test('a row waits for the condition that the assistant is working out, and then shows it', async () => {
  const { store, row } = await openSkills()
  const work = store.of(conditionWork)
  // Work that never ends by itself keeps the waiting text on screen for as long as the test needs
  // to see it.
  work.durationMs = Number.POSITIVE_INFINITY
  const invoices = row('Invoices')
  const working = invoices.getByText('The assistant is working out the condition…')
  await invoices.getByRole('button', { name: 'On request' }).click()
  // The first switch must have taken effect, so that the next click is a real change and starts
  // the work.
  await invoices.locator('[aria-pressed=true]', { hasText: 'On request' }).waitFor()
  await invoices.getByRole('button', { name: 'By itself' }).click()
  await working.waitFor()
  // Without its end time the work counts as finished, and the row can show the condition.
  work.endsAtMs.clear()
  await invoices.getByText('Condition: invoices').waitFor()
  expect(await working.isVisible()).toBe(false)
})
