import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { registeredFeedback } from '#local-backend/routes/registered-feedback.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import type { TestApp } from './support/app/start-app.ts'
import { waitFor } from './support/wait-for.ts'

/** Builds a function that blocks the page, as if it were part of the UI. Before that the page answers pings. */
const buildHangingScript = (durationMs: number) => `
  globalThis.hasSorted = false
  setTimeout(function sortMail() {
    for (const end = performance.now() + ${durationMs}; performance.now() < end;);
    globalThis.hasSorted = true
  }, 3000)
  //# sourceURL=https://ui.test/sort.js`
/** The length of a hang that lasts until the test ends it. */
const ENDLESS_MS = 100_000

/** An upload waits until the main process has not stalled for a while, which takes long on a busy machine. */
const LONGEST_WAIT_FOR_QUIET_MS = 130_000

const readReports = ({ userDataFolder }: TestApp) =>
  readdirSync(userDataFolder).includes('diagnostics')
    ? readdirSync(join(userDataFolder, 'diagnostics')).map(name =>
        JSON.parse(readFileSync(join(userDataFolder, 'diagnostics', name), 'utf8')),
      )
    : []

test('a hanging window leaves one report that names the function, and a hidden one leaves none', {
  timeout: 240_000,
}, async () => {
  // The sample user works on the product, so the evidence is uploaded too.
  const { app } = await startMailScreen()
  const uploads = () => app.backend.store.of(registeredFeedback).all().length
  // Selects the right report, because a busy machine can also have delayed the start.
  const findReports = () =>
    readReports(app).filter(({ anr }) => anr.ongoing && anr.stackText?.includes('sortMail'))
  // Looks for the recovery that the ping has noticed. The page also reports the hang as a long frame, after its end.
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
  // The next hang begins after this time. Before it, the page may still report the long frame of the last one.
  const hiddenFrom = new Date(Date.now() + 2000).toISOString()
  await app.page().evaluate(buildHangingScript(8000))
  await waitFor('the page to be back', () => app.page().evaluate('hasSorted'))
  expect(findReports()).toHaveLength(1)
  expect(readReports(app).filter(({ timestamp }) => timestamp > hiddenFrom)).toEqual([])
})
