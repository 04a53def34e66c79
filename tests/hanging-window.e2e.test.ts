import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { registeredFeedback } from '#local-backend/routes/registered-feedback.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import type { TestApp } from './support/app/start-app.ts'
import { waitFor } from './support/wait-for.ts'

/** A function that holds up the page for 8 seconds, as if it came with the UI. Before that the page answers pings. */
const HANGING_SCRIPT = `
  globalThis.hasSorted = false
  setTimeout(function sortMail() {
    for (const end = performance.now() + 8000; performance.now() < end;);
    globalThis.hasSorted = true
  }, 3000)
  //# sourceURL=https://ui.test/sort.js`

/** An upload waits until the main process has done without a stall for a while. A machine full of tests has many. */
const LONGEST_WAIT_FOR_QUIET_MS = 130_000

const readReports = ({ userDataFolder }: TestApp) =>
  readdirSync(userDataFolder).includes('diagnostics')
    ? readdirSync(join(userDataFolder, 'diagnostics')).map(name =>
        JSON.parse(readFileSync(join(userDataFolder, 'diagnostics', name), 'utf8')),
      )
    : []

test('a window that hangs leaves one report that names the function, and one that nobody sees leaves none', {
  timeout: 240_000,
}, async () => {
  // The sample user works on the product, so the evidence is uploaded too.
  const { app } = await startMailScreen()
  const output = () => app.process().output()
  const uploads = () => app.backend.store.of(registeredFeedback).all().length
  const hang = async () => {
    await app.page().evaluate(HANGING_SCRIPT)
    return waitFor('the page to be back', () => app.page().evaluate('hasSorted'))
  }
  const back = hang()
  await waitFor('the report', () => readReports(app).length > 0)
  expect(output()).not.toContain('anr_recovered')
  await back
  await waitFor('the end of the hang', () => output().includes('anr_recovered ctx:renderer detect:ping'))
  await waitFor('the upload', () => uploads() > 0, LONGEST_WAIT_FOR_QUIET_MS)

  expect(readReports(app).filter(({ anr }) => anr.ongoing)).toMatchObject([
    { anr: { ctx: 'renderer', stackText: expect.stringContaining('sortMail') } },
  ])

  await app.page().evaluate('vedovudBridge.window.minimize()')
  // The next hang begins later. The page may still tell of the long frame that the last one was.
  const hiddenFrom = new Date(Date.now() + 2000).toISOString()
  await hang()
  const reports = readReports(app)
  expect(reports.filter(({ anr }) => anr.ongoing)).toHaveLength(1)
  expect(reports.filter(({ timestamp }) => timestamp > hiddenFrom)).toEqual([])
})
