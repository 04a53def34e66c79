/*
 * Takes mail templates through their whole life in one running page: a template with a pasted
 * picture is written in the settings, opened again, inserted into a message and undone. A second
 * one, full of active markup, is stored through the bridge at the start and inserted at the end.
 * The steps share one page and one keyboard focus, so the test waits for a dialog to go before it
 * types for the next one. Picture widths show that an image has really loaded, and the page title
 * shows whether a script has run.
 */
import { expect, test } from 'vitest'
import { sampleBytesOf } from '#local-backend/sample/attachment-bytes.ts'
import { inlinePicture } from '#local-backend/sample/inline-pictures.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/**
 * Base64 is the form that the data URL in the pasted HTML needs. The width of 360 that the test
 * looks for later belongs to this picture.
 */
const LOGO = Buffer.from(sampleBytesOf(inlinePicture('chart', 'chart.png'))).toString('base64')
/**
 * Each part would leave a trace if it took effect: the style hides the page, the form leads away
 * from it, and the link and the failing image set the title to "run".
 */
const HOSTILE = `Win<style>body { display: none !important }</style>
  <form action="https://x.test/"><button>Go</button></form>
  <a href="javascript:document.title='run'">Link</a><img src="x:" onerror="document.title='run'">`

test('a template with a picture can be written, inserted with the keyboard, and removed again', async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const { page, copy, editor, pictureWidths } = composeControls(screen)
  await page().evaluate(
    bodyHtml => vedovudBridge.mail.createMailTemplate({ name: 'Hostile', subject: '', bodyHtml }),
    HOSTILE,
  )
  const settings = page().getByRole('dialog', { name: 'Settings' })
  // The pattern looks at the end of the name alone, so one locator finds the dialog for a new
  // template and for a stored one.
  const form = page().getByRole('dialog', { name: /template$/ })
  /** Runs a command of the palette, which offers templates only after the server has allowed them. */
  const runFromPalette = async (words: string) => {
    await page().keyboard.press('Control+k')
    await page().keyboard.type(`> ${words}`)
    await page().getByRole('option').filter({ hasText: words }).waitFor()
    await page().keyboard.press('Enter')
  }
  // An image that has not loaded has a natural width of 0, so the joined text "360" means exactly
  // one picture, and a loaded one.
  const shown = () =>
    form.locator('img').evaluateAll(images => images.map(image => Reflect.get(image, 'naturalWidth')))

  await runFromPalette('manage templates')
  // The count of four includes the template created above through the bridge.
  await settings.getByText('4 of 50 templates').waitFor()
  expect(await findAccessibilityFaults(page())).toEqual([])
  await settings.getByRole('button', { name: 'New template' }).press('Enter')
  // No field is chosen first, so this also checks that the dialog opens with the focus in the
  // name.
  await page().keyboard.type('Figures')
  await copy(
    'text/html',
    Buffer.from(`<p>Dear all</p><img alt="logo.png" src="data:image/png;base64,${LOGO}">`).toString('base64'),
  )
  await form.getByRole('textbox', { name: 'Formatted text' }).focus()
  await page().keyboard.press('Control+v')
  await form.getByRole('button', { name: 'Save' }).click()
  await form.waitFor({ state: 'detached' })
  await settings.getByRole('button', { name: 'More options: Figures' }).press('Enter')
  await page().keyboard.press('Enter')
  await waitFor('the stored picture', async () => (await shown()).join() === '360')
  expect(await findAccessibilityFaults(page())).toEqual([])
  // The second Escape must wait until the form has gone, or both could reach the same dialog.
  await page().keyboard.press('Escape')
  await form.waitFor({ state: 'detached' })
  await page().keyboard.press('Escape')
  await settings.waitFor({ state: 'detached' })

  await runFromPalette('from a template')
  const menu = page().getByRole('dialog', { name: 'Templates' })
  const choose = async (name: string) => {
    await menu.getByRole('option', { name }).waitFor()
    await page().keyboard.type(name)
    await page().keyboard.press('Enter')
    await menu.waitFor({ state: 'detached' })
  }
  await screen.stretchTimers(4000)
  await choose('Figures')
  await waitFor('the picture', async () => (await pictureWidths()).join() === '360')
  expect(await editor().innerText()).toContain('Dear all')
  await page().locator('.toast').getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => editor().innerText()).not.toContain('Dear all')

  await editor().focus()
  await page().keyboard.press('Control+Shift+T')
  await choose('Hostile')
  await expect.poll(() => editor().innerText()).toContain('Win')
  await editor().getByRole('button', { name: 'Go' }).click()
  await editor()
    .getByText('Link')
    .click({ modifiers: ['Control'] })
  // Filling the field needs a page that is still there and visible, which a submitted form or the
  // hiding style would have prevented.
  await page().getByRole('textbox', { name: 'Subject' }).fill('Still here')
  expect(await page().title()).not.toBe('run')
})
