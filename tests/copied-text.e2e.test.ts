/*
 * Copies a message that is shown in the dark theme, pastes it into a new mail and compares the
 * colours at each stage. A listener in the page keeps the last pasted HTML, and readColors reads
 * the inline colours from that or from the editor. A cut across two lines then checks that joining
 * them leaves no theme colour behind.
 */
import { expect, test } from 'vitest'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

const HTML = `<style>.note { color: #00008b }</style><p>See <a href="https://example.com/plan">the plan</a></p>
  <p class="note">Navy</p><table><tr><td style="background: #fff3cd; color: #222">Yellow</td></tr></table>
  <p style="color: #8b0000">Red</p><p>Plain</p>`
/**
 * The sender's colours in the form in which the browser reports them: #00008b becomes rgb(0, 0,
 * 139).
 */
const [NAVY, GREY, RED] = ['rgb(0, 0, 139)', 'rgb(34, 34, 34)', 'rgb(139, 0, 0)']

test('text that is copied in the dark theme is readable on white, and keeps the colours that the sender has chosen', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 3 }, {}, { theme: 'dark' })
  const { app, gmail } = screen
  gmail.deliver({ subject: 'The plan', written: { html: HTML, text: '' } })
  await screen.signIn()
  const page = app.page()
  const { editor } = composeControls(screen)
  // The listener runs in the capture phase, so it reads the clipboard before the editor handles
  // the event.
  await page.evaluate(
    `addEventListener('paste', ({ clipboardData }) => {
      globalThis.pasted = new DOMParser().parseFromString(clipboardData.getData('text/html'), 'text/html').body
    }, true)`,
  )
  // The root is a piece of script that the page evaluates. An element without an inline colour
  // gives an empty string.
  const readColors = (root: string) =>
    page.evaluate<string[]>(`[...${root}.querySelectorAll('p, a, td')].map(({ style }) => style.color)`)

  await screen.line('The plan').click()
  await screen.body().getByText('Navy').click()
  const readLook = () =>
    screen
      .body()
      .locator('p, a, td')
      .evaluateAll(texts => texts.map(text => text.ownerDocument.defaultView?.getComputedStyle(text).color))
  const look = await readLook()
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+c')
  await expect.poll(readLook).toEqual(look)
  await page.getByRole('button', { name: 'New mail', exact: true }).click()
  await editor().click()
  await page.keyboard.press('Control+v')
  expect(await readColors('pasted')).toEqual([
    'rgb(13, 15, 20)',
    'rgb(127, 48, 156)',
    NAVY,
    GREY,
    RED,
    'rgb(13, 15, 20)',
  ])
  const root = "document.querySelector('[data-rich-link-editor]')"
  // The editor drops the colours of plain text and of the link, but keeps the three that the
  // sender chose.
  expect((await readColors(root)).slice(0, 6)).toEqual(['', '', NAVY, GREY, RED, ''])

  // Cuts from the middle of one line to that of the next, so that the browser joins them.
  await page.evaluate(`{
    const [red, plain] = [...${root}.querySelectorAll('p')].slice(-2)
    getSelection().setBaseAndExtent(red.firstChild, 1, plain.firstChild, 2)
  }`)
  // Cuts "ed" and "Pl", so the remaining "R" and "ain" become "Rain".
  await page.keyboard.press('Control+x')
  expect(await editor().innerText()).toContain('Rain')
  expect(await editor().innerHTML()).not.toContain('rgb(23, 21, 27)')
  await editor().press('Control+Home')
  await page.keyboard.press('Control+v')
  expect(await readColors('pasted')).toEqual([RED, 'rgb(23, 21, 27)'])
})
