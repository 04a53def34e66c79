// Takes pictures of the application's screens for the README and for `npm start` without a display.

import { join } from 'node:path'
import type { Page } from 'playwright'
import { waitFor } from '#tests/support/wait-for.ts'
import { findRows } from './sign-in.ts'

const PICTURES_FOLDER = join(import.meta.dirname, '../../build/pictures')

const ARE_PICTURES_SHOWN =
  '[...document.images].every(picture => picture.complete && picture.naturalWidth > 1)'

/** Takes a picture and returns its path. */
export const takePicture = async (
  page: Page,
  name: string,
  colorScheme: 'light' | 'dark',
): Promise<string> => {
  const path = join(PICTURES_FOLDER, `${name}.png`)
  await page.emulateMedia({ colorScheme })
  await page.mouse.move(0, 0)
  await page.screenshot({ path, animations: 'disabled' })
  return path
}

/** Takes pictures of the inbox, of an open conversation in light and dark, and of the newsletter. */
export const takeMailPictures = async (page: Page) => {
  const body = page.locator('.body-frame').last().contentFrame()
  const inbox = await takePicture(page, 'inbox', 'light')

  await findRows(page).filter({ hasText: 'Seven small bridges' }).click()
  await body.getByText('Saltworks Weekly').waitFor()
  await waitFor('the pictures of the newsletter', () => body.locator('body').evaluate(ARE_PICTURES_SHOWN))
  const newsletter = await takePicture(page, 'newsletter', 'light')

  await findRows(page).filter({ hasText: 'Harbour footbridge' }).first().click()
  await body.getByText('the panel would like to see both').waitFor()
  const openMail = await takePicture(page, 'open-mail', 'light')
  const dark = await takePicture(page, 'open-mail-dark', 'dark')
  await page.emulateMedia({ colorScheme: null })
  return { inbox, newsletter, openMail, dark }
}

/**
 * Takes a dark picture of a reply that is being written. `takeMailPictures` must have left the conversation
 * open.
 */
export const takeWritingPicture = async (page: Page): Promise<string> => {
  await page.getByRole('button', { name: 'Reply', exact: true }).first().click()
  const editor = page.getByRole('textbox', { name: 'Message', exact: true })
  await editor.click({ position: { x: 10, y: 10 } })
  await page.keyboard.type('Hello Priya,')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await page.keyboard.type(
    'Thursday works for the three of us. I will bring the larch samples and a sketch of the ',
  )
  await page.keyboard.press('ControlOrMeta+b')
  await page.keyboard.type('fixing detail')
  await page.keyboard.press('ControlOrMeta+b')
  await page.keyboard.type('.')
  return takePicture(page, 'writing-dark', 'dark')
}

/** Takes pictures of the calendar's week in light and dark. */
export const takeCalendarPictures = async (page: Page) => {
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.locator('[data-event-id]').first().waitFor()
  // The calendar opens at the present hour, which can be in the night.
  const afternoon = page.locator('.hour-labels').getByText('1 PM', { exact: true })
  await afternoon.evaluate(label => label.scrollIntoView({ block: 'center' }))
  const light = await takePicture(page, 'calendar', 'light')
  const dark = await takePicture(page, 'calendar-dark', 'dark')
  return { light, dark }
}

/** Takes pictures of the agent's home in light and dark. */
export const takeAgentPictures = async (page: Page) => {
  await page.getByRole('button', { name: 'Vedovud Agent', exact: true }).click()
  await page.getByRole('region', { name: 'To-dos', exact: true }).getByRole('article').first().waitFor()
  // The skills below the list arrive later and make the list shorter.
  await page
    .getByRole('button', { name: /^Use the skill/ })
    .first()
    .waitFor()
  // The input also suggests the first to-do, letter by letter.
  await page.locator('[data-text="Tell Priya whether you bring the larch samples to the review"]').waitFor()
  const light = await takePicture(page, 'agent-home', 'light')
  const dark = await takePicture(page, 'agent-home-dark', 'dark')
  await page.emulateMedia({ colorScheme: null })
  return { light, dark }
}
