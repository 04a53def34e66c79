/*
 * Starts the application as a process of its own, closes its window through the debugging port as
 * soon as one is listed there, and expects the process to end by itself.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { afterUse } from './support/after-use.ts'
import { freePort } from './support/free-port.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

const ENTRY = join(import.meta.dirname, '../src/main/main.mjs')

test('closing the window while it opens quits the application', async () => {
  const [port, folder] = [await freePort(), temporaryFolder()]
  // Replaces the inherited environment instead of adding to it. Home, temporary files and user
  // data share one new folder.
  const environment = {
    PATH: process.env.PATH,
    HOME: folder,
    TMPDIR: folder,
    APP_ENV: 'localhost',
    VEDOVUD_USER_DATA_DIR: folder,
    VEDOVUD_HEADLESS: '1',
    VEDOVUD_DEBUG_PORT: String(port),
  }
  const app = spawn(process.execPath, [ENTRY], { env: environment, stdio: 'ignore' })
  // Listens before the window is closed, because an exit that comes earlier would be missed and
  // the test would hang.
  const ended = once(app, 'exit')
  afterUse(() => app.kill('SIGKILL'))

  const ask = (path: string) => fetch(`http://127.0.0.1:${port}/json/${path}`)
  const findWindow = async () => {
    const targets = (await (await ask('list')).json()) as readonly { id: string; type: string }[]
    return targets.find(({ type }) => type === 'page')
  }
  const { id } = await waitFor('the first sign of the window', findWindow)
  await ask(`close/${id}`)
  // Exit code 0 and no signal: the process was not killed.
  expect(await ended).toEqual([0, null])
})
