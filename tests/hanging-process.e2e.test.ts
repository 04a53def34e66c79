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

/** With the time in which its report is written. */
const LONGEST_HANG_MS = 20_000

test('a hang of the main process leaves a report that names the function, and mail works on', async () => {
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
    // The watchdog takes a hang for a sleep when the machine was too busy to let it look in time.
    if (performance.now() > hangsUntil) {
      process.kill(app.process().processId, 'SIGUSR2')
      hangsUntil = performance.now() + LONGEST_HANG_MS
    }
    // A busy machine can have held up the start as well.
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
