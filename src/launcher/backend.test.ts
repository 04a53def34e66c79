/*
 * Starts real backend processes on free ports with temporary data folders, and checks their
 * restart, their shared use and the errors of a failed start. Each test passes its settings as a
 * copy of the environment, so the test process itself stays unchanged.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { listen, stopListening } from '#local-backend/http/ports.ts'
import { listProcessIds } from '#platform/process/process-ids.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { freePortPair } from '#tests/support/free-port.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { openBackend } from './backend.ts'

test('a backend that dies is started again, and ends only with the launcher that has started it', async () => {
  const [port, folder] = [await freePortPair(), temporaryFolder()]
  const variables = {
    ...process.env,
    VEDOVUD_PLATFORM_PORT: String(port),
    VEDOVUD_BACKEND_DATA_DIR: folder,
  }
  const isThere = () =>
    fetch(`http://127.0.0.1:${port}/robots.txt`).then(
      () => true,
      () => false,
    )
  // Finds the backend by the data folder in its environment. The test process does not match,
  // because only the copy in `variables` holds that entry.
  const findProcess = () =>
    listProcessIds().find(id => {
      try {
        return readFileSync(`/proc/${id}/environ`, 'utf8').includes(`VEDOVUD_BACKEND_DATA_DIR=${folder}`)
      } catch {
        // It has ended, or belongs to another user.
        return false
      }
    })

  const backend = await openBackend(variables)
  const first = findProcess()
  process.kill(Number(first), 'SIGKILL')
  // Right after the kill no process is found, which also differs from `first`. So the new one must
  // answer as well.
  await waitFor('the next one', async () => findProcess() !== first && (await isThere()))

  // This start finds the backend running and owns no process, so closing it ends nothing.
  const second = await openBackend(variables)
  await second.close()
  expect(await isThere()).toBe(true)
  // Ends the restarted process, not the killed one: `close` waits for the latest start.
  await backend.close()
  expect(await isThere()).toBe(false)
})

test('names the ports of which another program has one', async () => {
  const other = createServer((_, response) => void response.end('{}'))
  const port = await listen(other, 0)
  afterUse(() => stopListening(other))
  const variables = {
    ...process.env,
    VEDOVUD_PLATFORM_PORT: String(port),
    VEDOVUD_BACKEND_DATA_DIR: temporaryFolder(),
  }
  // The backend needs two neighbouring ports, and the message names both although only the first
  // is taken.
  const values = { first: String(port), second: String(port + 1) }
  await expect(openBackend(variables)).rejects.toMatchObject({ message: 'main.launcher.portsTaken', values })
})

test('names the data that cannot be used', async () => {
  const folder = temporaryFolder()
  const place = join(folder, 'store.sqlite')
  // 1200 bytes of plain text, which SQLite does not accept as a database.
  writeFileSync(place, 'Dear diary, '.repeat(100))
  const variables = {
    ...process.env,
    VEDOVUD_PLATFORM_PORT: String(await freePortPair()),
    VEDOVUD_BACKEND_DATA_DIR: folder,
  }
  const failure = { message: 'main.launcher.dataUnusable', values: { place } }
  await expect(openBackend(variables)).rejects.toMatchObject(failure)
})
