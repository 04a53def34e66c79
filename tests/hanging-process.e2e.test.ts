import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createMailScreen } from './support/app/mail-screen.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

/**
 * A function that holds up the main process when the test sends it a signal. The watchdog notices after two to three
 * seconds, and begins anew when the machine was too busy for it to look in time.
 */
const HANG_ON_SIGNAL = `
  process.on('SIGUSR2', function sortAllMail() {
    for (const end = performance.now() + 8000; performance.now() < end;);
  })`

test('a hang of the main process leaves a report that names the function, and mail works on', async () => {
  const script = join(temporaryFolder(), 'hang.mjs')
  writeFileSync(script, HANG_ON_SIGNAL)
  const { app, signIn, lines, readingPane } = await createMailScreen(undefined, {
    NODE_OPTIONS: `--import ${script}`,
  })
  await signIn()
  process.kill(app.process().processId, 'SIGUSR2')

  const folder = join(app.userDataFolder, 'diagnostics')
  const readReports = () =>
    readdirSync(folder).map(name => JSON.parse(readFileSync(join(folder, name), 'utf8')))
  // A busy machine can have held up the start as well.
  const { anr } = await waitFor('the report', () =>
    readReports().find(({ anr: { frames } }) => JSON.stringify(frames).includes('sortAllMail')),
  )
  expect(anr).toMatchObject({
    ctx: 'main',
    frames: expect.arrayContaining([expect.objectContaining({ function: 'sortAllMail', filename: script })]),
  })
  expect(Object.keys(anr.threads)).toEqual(['main', 'db-worker'])
  await lines().first().click()
  await readingPane().getByRole('button', { name: 'Reply', exact: true }).first().waitFor()
})
