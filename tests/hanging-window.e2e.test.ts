import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { registeredFeedback } from '#local-backend/routes/registered-feedback.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import type { TestApp } from './support/app/start-app.ts'
import { waitFor } from './support/wait-for.ts'

/** A function that holds up the page, as if it came with the UI. Before that the page answers pings. */
const buildHangingScript = (durationMs: number) => `
  globalThis.hasSorted = false
  setTimeout(function sortMail() {
    for (const end = performance.now() + ${durationMs}; performance.now() < end;);
    globalThis.hasSorted = true
  }, 3000)
  //# sourceURL=https://ui.test/sort.js`
/** Longer than any look for its report. The test ends it. */
const ENDLESS_MS = 100_000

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
  const uploads = () => app.backend.store.of(registeredFeedback).all().length
  // A busy machine can have held up the start as well.
  const findReports = () =>
    readReports(app).filter(({ anr }) => anr.ongoing && anr.stackText?.includes('sortMail'))
  // The page also tells of the long frame that the hang was, after its end.
  const isOver = () =>
    app
      .process()
      .output()
      .split('state:ping_timeout')
      .at(-1)
      ?.includes('anr_recovered ctx:renderer detect:ping')

  const devtools = await app.page().context().newCDPSession(app.page())
  await app.page().evaluate(buildHangingScript(ENDLESS_MS))
  await waitFor('the report', () => findReports().length > 0)
  expect(isOver()).toBe(false)
  await devtools.send('Runtime.terminateExecution')
  await waitFor('the end of the hang', isOver)
  await waitFor('the upload', () => uploads() > 0, LONGEST_WAIT_FOR_QUIET_MS)
  expect(findReports()).toMatchObject([{ anr: { ctx: 'renderer' } }])

  await app.page().evaluate('vedovudBridge.window.minimize()')
  // The next hang begins later. The page may still tell of the long frame that the last one was.
  const hiddenFrom = new Date(Date.now() + 2000).toISOString()
  await app.page().evaluate(buildHangingScript(8000))
  await waitFor('the page to be back', () => app.page().evaluate('hasSorted'))
  expect(findReports()).toHaveLength(1)
  expect(readReports(app).filter(({ timestamp }) => timestamp > hiddenFrom)).toEqual([])
})
