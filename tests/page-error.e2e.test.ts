/*
 * Throws an error in the window and reads the resulting events from the spool file in the user
 * data folder.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApp } from './support/app/start-app.ts'
import { waitFor } from './support/wait-for.ts'

test('an uncaught error in the window is reported once, in its short and its full form', async () => {
  const app = await startApp()
  await app.page().locator('button').first().waitFor()
  await app.page().evaluate(() => {
    // The timer lets evaluate return first. An error thrown directly would reject that call
    // instead of staying uncaught in the window.
    setTimeout(() => {
      throw new Error('The list has lost its end')
    })
  })
  const names = await waitFor('the events of the error', () => {
    // Events wait on the disk, because nobody is signed in.
    const spool = readFileSync(join(app.userDataFolder, 'tracking-spool.json'), 'utf8')
    const events = JSON.parse(spool) as readonly { event_name: string }[]
    const errors = events.map(event => event.event_name).filter(name => name.startsWith('error_renderer'))
    // Gives false until both events are there, so the wait goes on. The exact list below then
    // rules out duplicates written by that time.
    return errors.length >= 2 && errors
  })
  await app.process().quit()
  expect(names).toEqual(['error_renderer_exception', 'error_renderer_uncaught'])
})
