/*
 * Translates a long reply in a preview and checks that this leaves the draft alone, both in the
 * editor and on the server. The first translation is kept unfinished to see whether closing the
 * preview stops its request; the second runs to the end. The rest opens one layer after another
 * over the composer and presses Escape, which must close only the topmost each time. The draft and
 * the number of saves are noted before the first translation, as the baseline for the later
 * checks.
 */
import { PassThrough } from 'node:stream'
import { finished } from 'node:stream/promises'
import { expect, test } from 'vitest'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { SAVE_ROUTE } from './support/queue/open-composer.ts'
import { waitFor } from './support/wait-for.ts'

const ROUTE = 'POST /api/translate/batch'

test('a long reply can be translated without its quote, and each Escape closes one layer', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { gmail, line, app } = screen
  gmail.deliver({ subject: 'Panel', written: { html: '<p>Thursday?</p>', text: '' } })
  await screen.signIn()
  const { page, button, editor } = composeControls(screen)
  const { faults, requests } = app.backend
  const preview = page().getByRole('dialog', { name: 'Translation' })
  const rows = preview.getByRole('listitem')

  await line('Panel').click()
  await button('Reply').first().click()
  // Moves the caret above the quote, so the new lines come before it and stay apart from it.
  await editor().press('Control+Home')
  await page().keyboard.insertText(Array.from({ length: 300 }, (_, index) => `Line ${index}`).join('\n'))
  // Waits for the time in the status, which shows only after the draft is on the server.
  await page()
    .getByText(/^Saved \d/)
    .waitFor()
  // Taken after the save has shown in the status; a save still under way would otherwise be blamed
  // on the translation.
  const saves = requests.to(SAVE_ROUTE).length
  const draft = await editor().innerHTML()

  // The stream gets one segment and is never ended, so the translation is still running when the
  // preview closes.
  const body = new PassThrough()
  body.write('data: {"node_id":"seg-b0","status":"success","translated_text":"Erste"}\n\n')
  // `finished` rejects with this code if a stream is destroyed before its end, and the `catch`
  // turns that into a value to compare. It is attached at once, so the rejection is not left
  // unhandled.
  const closed = finished(body).catch(error => error.code)
  faults.plan(ROUTE, { answer: { status: 200, body } })
  await button('Translate').click()
  await preview.getByText('Erste', { exact: true }).waitFor()
  await preview.getByRole('button', { name: 'Close' }).click()
  expect(await closed).toBe('ERR_STREAM_PREMATURE_CLOSE')

  // The plan was used up by the first request, so this one gets the sample backend's own
  // translation.
  await button('Translate').press('Enter')
  await preview.getByText('[sample] Line 299').waitFor()
  const texts = await rows.allTextContents()
  // Counts the rows by their source text, which comes first in each. All 300 lines are there, and
  // the quoted question is not.
  expect(texts.filter(text => text.startsWith('Line'))).toHaveLength(300)
  expect(texts.join()).not.toContain('Thursday?')

  // A dialog or screen that covers the preview gets the key first.
  await page().keyboard.press('Control+,')
  const settings = page().getByRole('dialog', { name: 'Settings' })
  await settings.waitFor()
  await page().keyboard.press('Escape')
  await settings.waitFor({ state: 'hidden' })
  await button('Calendar').click()
  await preview.waitFor({ state: 'hidden' })
  // Pressed while the calendar hides the preview. It must not reach the preview, which has to be
  // there again on return.
  await page().keyboard.press('Escape')
  await button('Mail').click()
  await preview.waitFor()

  await button('English').press('Enter')
  const menu = page().getByRole('menu')
  await menu.waitFor()
  // The open menu takes this Escape, and the preview stays until the next one.
  await page().keyboard.press('Escape')
  await menu.waitFor({ state: 'hidden' })
  expect(await preview.isVisible()).toBe(true)
  await page().keyboard.press('Escape')
  await preview.waitFor({ state: 'hidden' })
  expect(await editor().innerHTML()).toBe(draft)
  expect(requests.to(SAVE_ROUTE)).toHaveLength(saves)

  await button('Translate').press('Enter')
  await preview.waitFor()
  // The assistant takes the place of the preview, so only two layers are left: one Escape for the
  // assistant and one for the composer.
  await button('Write').click()
  await preview.waitFor({ state: 'hidden' })
  const assistant = page().getByRole('region', { name: 'Write with the assistant' })
  await assistant.waitFor()
  await page().keyboard.press('Escape')
  await assistant.waitFor({ state: 'hidden' })
  await page().keyboard.press('Escape')
  await waitFor('the closed composer', async () => !(await editor().isVisible()))
})
