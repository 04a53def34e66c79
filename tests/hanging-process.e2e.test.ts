import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createMailScreen } from './support/app/mail-screen.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

/** A function that holds up the main process when the test sends it a signal. */
const HANG_ON_SIGNAL = `
  process.on('SIGUSR2', function sortAllMail() {
    for (const end = performance.now() + 8000; performance.now() < end;);
  })`

/** Includes the time for writing the report. */
const LONGEST_HANG_MS = 20_000

test('a hang of the main process leaves a report that names the function, and mail works afterwards', async () => {
  const script = join(temporaryFolder(), 'hang.mjs')
  writeFileSync(script, HANG_ON_SIGNAL)
  const { app, signIn, lines, readingPane } = await createMailScreen(undefined, {
    NODE_OPTIONS: `--import ${script}`,
  })
  await signIn()

  const folder = join(app.userDataFolder, 'diagnostics')
  const readReports = () =>
    readdirSync(folder).map(name => JSON.parse(readFileSync(join(folder, name), 'utf8')))
  let hangsUntil = 0
  const hangAndFindReport = () => {
    // If the machine was too busy, the watchdog takes the hang for a sleep. Then the test hangs the process again.
    if (performance.now() > hangsUntil) {
      process.kill(app.process().processId, 'SIGUSR2')
      hangsUntil = performance.now() + LONGEST_HANG_MS
    }
    // Selects the right report, because a busy machine can also have delayed the start.
    return readReports().find(({ anr: { frames } }) => JSON.stringify(frames).includes('sortAllMail'))
  }
  const { anr } = await waitFor('the report', hangAndFindReport, 6 * LONGEST_HANG_MS)
  expect(anr).toMatchObject({
    ctx: 'main',
    frames: expect.arrayContaining([expect.objectContaining({ function: 'sortAllMail', filename: script })]),
  })
  expect(Object.keys(anr.threads)).toEqual(['main', 'db-worker'])
  await lines().first().click()
  await readingPane().getByRole('button', { name: 'Reply', exact: true }).first().waitFor()
})
