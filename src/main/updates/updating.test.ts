/*
 * Takes the update service through whole updates, with a real updater, signed releases and a local
 * backend. `openInstalled` lays out an installed version 1.0.0 and returns the service with
 * handles for publishing releases and reading the `current` link. The test publishes three
 * versions in turn, disturbs the download of the first, and installs only at the end. What it
 * waits for is the service's status, the requests that the backend has seen, and the updater's
 * wish to quit.
 */
import { generateKeyPairSync } from 'node:crypto'
import { readlinkSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { expect, test, vi } from 'vitest'
import { envProvider } from '#main/foundation/env-provider.ts'
import { sendRequest } from '#main/foundation/http/transport.ts'
import { openUpdater } from '#platform/updater/updater.ts'
import type { UpdateStatus } from '#shared/types/update-status.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { openUpdates } from '#tests/support/open-updates.ts'
import { createVersion } from '#tests/support/small-version.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { createRelease } from '../../../dev/package/release.ts'
import { isVersionNewer } from './versions.ts'

const openInstalled = async () => {
  // The private half signs each published release; the updater gets the public half as its
  // `updateKey`.
  const { privateKey, publicKey } = generateKeyPairSync('ed25519', {
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
    publicKeyEncoding: { type: 'spki', format: 'pem' },
  })
  const [folder, releases] = [temporaryFolder(), temporaryFolder()]
  createVersion(join(folder, 'versions/1.0.0'), '1.0.0')
  // The target is relative, so `readCurrent` returns `versions/1.0.0` without the temporary
  // folder.
  symlinkSync('versions/1.0.0', join(folder, 'current'))
  vi.stubEnv('VEDOVUD_UPDATE_FOLDER', releases)
  afterUse(() => vi.unstubAllEnvs())

  const backend = await startBackend({ messagesPerMailbox: 0 })
  const { channelName } = envProvider
  const feedUrl = `${backend.origins.default}/api/vedovud/checkupdate/${channelName}/`
  // Stands in for the end of the application: the updater's `quit` only resolves it, and the test
  // process goes on.
  const quit = Promise.withResolvers<void>()
  const updater = openUpdater({
    channel: channelName,
    version: '1.0.0',
    isVersionNewer,
    userDataFolder: temporaryFolder(),
    sendRequest,
    lifecycle: { beforeQuit: () => undefined, quit: async () => quit.resolve() },
    log: console,
    findInstallation: () => ({ folder, updateKey: publicKey }),
  })
  const environment = {
    appVersion: '1.0.0',
    buildTime: 0,
    bundleId: envProvider.bundleId,
    channelName,
    getUpdateURL: () => feedUrl,
    getURL: (path: string) => backend.origins.default + path,
  }
  return {
    ...openUpdates({ needs: { updater, environment, sendRequest } }),
    backend,
    quit: quit.promise,
    addressOf: (version: string) =>
      `GET /api/vedovud/checkupdate/${channelName}/vedovud-${version}-linux-${process.arch}.tar.gz` as const,
    publish: async (version: string) => {
      const top = join(temporaryFolder(), `vedovud-${version}`)
      createVersion(top, version)
      await createRelease(top, releases, version, privateKey)
    },
    readCurrent: () => readlinkSync(join(folder, 'current')),
  }
}

test('avoids a cached error and a download that hangs, and installs the newest of three versions', async () => {
  const { service, clock, backend, addressOf, publish, quit, readCurrent } = await openInstalled()
  const until = (wanted: Partial<UpdateStatus>) =>
    waitFor(`the update ${JSON.stringify(wanted)}`, () => {
      const status = service.getStatus()
      // Laying the wanted fields over the status changes nothing exactly when they already hold.
      // Fields that are not named are ignored.
      return isDeepStrictEqual({ ...status, ...wanted }, status)
    })
  await publish('1.1.0')
  const archive = addressOf('1.1.0')
  backend.faults.plan(archive, { answer: { status: 404 }, isCached: true })
  await service.checkForUpdates()
  await until({ error: 'The update server answered with HTTP status 404' })

  // A promise that never settles keeps this download hanging until a newer version replaces it.
  backend.faults.plan(archive, { heldUntil: new Promise(() => undefined) })
  // Moves the test's clock, so the retry comes without half a minute of real waiting.
  await clock.advance(30_000)
  const addresses = () => new Set(backend.requests.to(archive).map(({ query }) => String(query)))
  // Two different queries for the same archive show that the retry did not repeat the address
  // whose 404 was cached.
  await waitFor('a request past the cache', () => addresses().size === 2)
  await publish('1.2.0')
  await service.checkForUpdates('periodic')
  await until({ downloaded: true, version: '1.2.0' })

  // Version 1.2.0 is staged already, so this download has to replace a staged version.
  await publish('1.3.0')
  await service.checkForUpdates('periodic')
  await until({ downloaded: true, version: '1.3.0' })
  // Staging leaves the link alone; it moves only with the installation.
  expect(readCurrent()).toBe('versions/1.0.0')
  expect(service.installUpdate()).toBe(true)
  await quit
  expect(readCurrent()).toBe('versions/1.3.0')
})
