/*
 * Drives the file dialogs against a fake portal on a private bus, and without any bus to reach the
 * fallbacks. A test starts a dialog without awaiting it, waits until the portal has it, answers
 * it, and only then awaits the path. The last test checks how the downloads folder is read from
 * the user's settings.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { startFilePortal } from '#tests/support/desktop/file-portal.ts'
import { startPrivateBus } from '#tests/support/desktop/private-bus.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { readDownloadsFolder } from './downloads-folder.ts'
import { createFileDialogs } from './file-dialogs.ts'
import { openMessageBus } from './message-bus.ts'

const silent = () => undefined
const log = { debug: silent, info: silent, warn: silent, error: silent }
/**
 * The path from `pickFile` shows that the page was asked instead of the desktop.
 */
const parent = { desktopHandle: 'x11:2a', pickFile: async () => '/picked' }
const save = { title: 'Save', fileName: 'Plan.pdf' }

const openDialogs = (busAddress: string) => {
  // Not created here: the fallback for saving has to make the folder itself.
  const downloads = join(temporaryFolder(), 'downloads')
  const sessionBus = openMessageBus({ busAddress })
  afterUse(() => sessionBus.close())
  return {
    downloads,
    ...createFileDialogs({ sessionBus, log, downloadsFolder: () => downloads }),
  }
}

test('each dialog belongs to its window, starts in the downloads folder, and gets its own answer', async () => {
  const { address } = await startPrivateBus()
  const dialogs = await startFilePortal(address)
  const { chooseSavePath, downloads } = openDialogs(address)
  // All three are open at once and are answered in reverse order, so an answer matched by order
  // instead of by its request path would reach the wrong caller.
  const answers = [1, 2, 3].map(() => chooseSavePath(save, parent))
  await waitFor('the dialogs', () => dialogs.length === 3)
  expect(dialogs[0]).toMatchObject({ member: 'SaveFile', parentHandle: 'x11:2a', title: 'Save' })
  const { current_name: name, current_folder: folder } = dialogs[0]?.options ?? {}
  // The portal takes the folder as bytes that end in a zero byte.
  expect([name?.value, String(folder?.value)]).toEqual(['Plan.pdf', `${downloads}\0`])
  // The percent sign, the hash, the spaces and the umlaut survive only if the URI is decoded as a
  // file URL.
  dialogs[2]?.confirm('/home/ada/100% #1 Übersicht.pdf')
  // Every code but 0 gives null, which ends the request without the fallback that a missing dialog
  // leads to.
  dialogs[1]?.cancel(2)
  dialogs[0]?.cancel()
  expect(await Promise.all(answers)).toEqual([null, null, '/home/ada/100% #1 Übersicht.pdf'])
})

test('a file for a network location without a path is saved in the downloads folder', async () => {
  const { address } = await startPrivateBus()
  const dialogs = await startFilePortal(address)
  const { chooseSavePath, downloads } = openDialogs(address)
  const answer = chooseSavePath(save, parent)
  await waitFor('the dialog', () => dialogs.length === 1)
  // `fileURLToPath` throws for a scheme other than `file:`, so this confirmed choice ends like a
  // missing dialog.
  dialogs[0]?.confirm(new URL('smb://server/share/Plan.pdf'))
  expect(await answer).toBe(join(downloads, 'Plan.pdf'))
})

test('on a desktop without dialogs files are saved under unused names, and chosen in the page', async () => {
  const { chooseSavePath, chooseFile, downloads } = openDialogs('unix:path=/nowhere')
  const taken = await chooseSavePath(save, parent)
  expect(taken).toBe(join(downloads, 'Plan.pdf'))
  // "Plan.pdf" was never written, but is taken because it has been returned once. "Plan (2).pdf"
  // is taken because it exists, which leaves number 3.
  writeFileSync(join(downloads, 'Plan (2).pdf'), '')
  expect(await chooseSavePath(save, parent)).toBe(join(downloads, 'Plan (3).pdf'))
  const filter = { name: 'Programs', extensions: ['exe'] }
  const options = { title: 'Choose', confirmLabel: 'Open', startFolder: '/', filter }
  expect(await chooseFile(options, parent)).toBe('/picked')
})

// The cases are no settings file, escaped quotes within the value, a path outside the home folder,
// and the home folder itself, which means that no such folder is wanted.
test.each([
  [undefined, '/home/ada/Downloads'],
  ['XDG_DOWNLOAD_DIR="$HOME/Geladen \\"neu\\""', '/home/ada/Geladen "neu"'],
  ['XDG_DOWNLOAD_DIR="/srv/files"', '/srv/files'],
  ['XDG_DOWNLOAD_DIR="$HOME/"', '/home/ada/Downloads'],
])('with the setting %s, downloads go to %s', (setting, folder) => {
  const settings = join(temporaryFolder(), 'config')
  mkdirSync(settings)
  // The setting stands on the second line, so it is found only if the search matches at the start
  // of any line.
  if (setting) writeFileSync(join(settings, 'user-dirs.dirs'), `# Folders\n${setting}\n`)
  const variables = { XDG_CONFIG_HOME: settings }
  expect(readDownloadsFolder({ platform: 'linux', homeFolder: '/home/ada', variables })).toBe(folder)
})
