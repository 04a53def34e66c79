/*
 * Runs the install events against a real config store in a temporary folder, with a fake tracker
 * that writes into one list. The order of that list is what counts: the event must be stored while
 * its flag on the disk is still set. Otherwise a kill between the two steps could lose the event.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createUserConfigStore } from '#main/foundation/user-config/store.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { InstallEvents } from './install-events.ts'

test('an installation is reported once, and marked as reported only when the event is stored on the disk', async () => {
  const folder = temporaryFolder()
  // Reads the file itself, because the store may already hold a change that is not yet on the
  // disk.
  const isPending = (flag: string) => JSON.parse(readFileSync(join(folder, 'user-config.json'), 'utf8'))[flag]
  const happened: unknown[] = []
  const start = () => {
    const config = createUserConfigStore(() => folder)
    const updates = {
      getEffectiveChannel: () => 'linux-x64',
      resolveEffectiveChannel: async () => 'beta',
    }
    return new InstallEvents(config, updates, {
      track: (name, properties) => void happened.push([name, properties?.update_channel]),
      persistNow: () =>
        void happened.push(['stored', isPending('installPending'), isPending('firstRunPending')]),
    })
  }
  const events = start()
  events.trackInstall()
  events.trackInstall()
  expect(happened.splice(0)).toEqual([
    ['app_installed', 'linux-x64'],
    ['stored', true, true],
  ])
  // As after a kill before the flag was written to the disk.
  start().trackInstall()
  // A new instance has no memory of the first one, so the flag still set on the disk makes it send
  // the event again.
  expect(happened.splice(0)).toEqual([
    ['app_installed', 'linux-x64'],
    ['stored', true, true],
  ])
  // The second call starts while the first still waits for the channel. It returns early because
  // the first notes the sending before its await.
  await Promise.all([events.trackFirstRun(), events.trackFirstRun()])
  expect(happened).toEqual([
    ['app_first_run', 'beta'],
    ['stored', expect.any(Boolean), true],
  ])
})
