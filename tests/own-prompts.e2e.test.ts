/*
 * Takes one prompt through its whole life: saved in the settings, offered in the reply panel, sent
 * to the writing endpoint and switched off again. The settings dialog and the panel never touch
 * each other directly here; what the dialog stores must turn up in the menu and in the body of the
 * draft request. Planned faults on the backend create the two awkward moments, a refused save and
 * a slow language change.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen, PLAIN_TEXT_WRITING } from './support/app/mail-screen.ts'

const PROMPTS = 'POST /api/vu-zodar/settings/shortcuts'
const LANGUAGE = 'POST /api/user/agent-language'
const WRITING = 'POST /api/gmail/draft'

test('a prompt from the settings writes a reply in the language chosen last, until it is switched off', async () => {
  const screen = await createMailScreen(
    { messagesPerMailbox: 5 },
    {},
    {
      ...PLAIN_TEXT_WRITING,
      aiWriteAutoOpenOnReply: true,
    },
  )
  await screen.signIn()
  const { page, button } = composeControls(screen)
  const { backend } = screen.app
  const settings = page().getByRole('dialog', { name: 'Settings' })
  const panel = page().getByRole('region', { name: 'Write with the assistant' })
  const inSettings = (name: string) => settings.getByRole('button', { name, exact: true })
  const openSettings = async () => {
    await button('Mara Ellison').click()
    await button('Settings').click()
    await inSettings('Assistant').click()
    await inSettings('Add a prompt').waitFor()
  }
  const closeSettings = async () => {
    await page().keyboard.press('Escape')
    await settings.waitFor({ state: 'detached' })
  }

  await openSettings()
  await inSettings('Add a prompt').click()
  const name = settings.getByRole('textbox', { name: 'Name' })
  await name.fill('Moved meeting')
  await settings.getByRole('textbox', { name: 'Instruction' }).fill('Say that the meeting has moved')
  // The refusal meets only the first save. The dialog has to keep the typed name and enable the
  // button again, so that the second click can send the same prompt.
  backend.faults.plan(PROMPTS, { answer: json({}, 422) })
  await inSettings('Save').click()
  await backend.requests.waitFor(PROMPTS)
  await expect.poll(() => inSettings('Save').isEnabled()).toBe(true)
  expect(await name.inputValue()).toBe('Moved meeting')
  await inSettings('Save').click()
  await inSettings('Off: Moved meeting').waitFor()

  const released = Promise.withResolvers<void>()
  // Holds the answer to de-DE until it-IT is chosen too, so the second choice falls into a running
  // save. Without the hold, the first save could be over before the second starts.
  backend.faults.plan(LANGUAGE, { heldUntil: released.promise })
  const language = settings.getByRole('combobox', { name: 'Language of what it writes' })
  await language.selectOption('de-DE')
  await backend.requests.waitFor(LANGUAGE)
  await language.selectOption('it-IT')
  released.resolve()
  await backend.requests.waitFor(LANGUAGE, 2)
  await closeSettings()

  await screen.lines().first().click()
  await screen.readingPane().getByRole('button', { name: 'Reply', exact: true }).click()
  const ownPrompts = panel.getByRole('button', { name: 'Your prompts' })
  await ownPrompts.click()
  const offered = page().getByRole('menuitem', { name: 'Moved meeting' })
  await offered.click()
  await panel.getByRole('button', { name: 'Accept' }).waitFor()
  // An array in toMatchObject must also match in length, so this proves that a single draft was
  // requested.
  expect(backend.requests.to(WRITING).map(request => request.json())).toMatchObject([
    { user_prompt: 'Say that the meeting has moved', language: 'it-IT' },
  ])

  await openSettings()
  await inSettings('Off: Moved meeting').click()
  await inSettings('On: Moved meeting').waitFor()
  await closeSettings()
  await ownPrompts.click()
  // Counting does not wait. Without an item on screen first, the count would be 0 merely because
  // the menu had not opened yet.
  await page().getByRole('menuitem').first().waitFor()
  expect(await offered.count()).toBe(0)
})
