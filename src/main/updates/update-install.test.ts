/*
 * Takes the update service through whole installations and checks what each leaves behind: the
 * options of the quit, the marker on disk, the tracked events and the status. A test usually
 * stages 1.1.0 first and replaces the updater's quit by a promise, because a click returns before
 * the application ends. That replacement has to be in place before the service reaches the quit.
 * Platform differences come from the fake system handed to `openUpdates`, down to the processes
 * and files that the macOS installer code looks for.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openUpdates } from '#tests/support/open-updates.ts'
import { classifyInstallError } from './failure-texts.ts'

type Updates = ReturnType<typeof openUpdates>

/**
 * Brings the service to the point where 1.1.0 can be installed: the feed offers it, a check finds
 * it and `stage` completes the download. The events up to there are taken and dropped, so that a
 * test sees those of the installation alone.
 */
const stageVersion = async ({ clock, feed, service, stage, takeEvents }: Updates) => {
  // The start checks for what an earlier one has left.
  await clock.advance(0)
  feed.newest = '1.1.0'
  await service.checkForUpdates()
  stage()
  takeEvents()
}

/**
 * Gives undefined when there is no marker, whether it was never written or has been removed again.
 */
const readMarker = ({ folder }: Updates): unknown => {
  const file = join(folder, 'update-install.json')
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : undefined
}

/** Resolves with the way in which the application has ended, or was about to. */
const nextQuit = ({ updater }: Updates, failure?: Error): Promise<unknown> =>
  new Promise(resolve => {
    updater.quitAndInstall = options => {
      // Resolving before the throw is enough: the service handles the failure synchronously in its
      // catch, while code that awaits this promise goes on a microtask later and finds the marker,
      // events and status already settled.
      resolve(options)
      if (failure) throw failure
    }
  })

test('a click installs once, after the drafts are saved, and leaves a record for the next start', async () => {
  const drafts = Promise.withResolvers<boolean>()
  const updates = openUpdates({ needs: { mayEnd: () => drafts.promise } })
  const { service, takeEvents } = updates
  let isSaved = false
  // `isSaved` is read at the moment of the quit, so a quit that did not wait for the drafts would
  // give false here.
  const quit = nextQuit(updates).then(options => ({ isSaved, options }))
  expect(service.installUpdate()).toBe(false)
  expect(readMarker(updates)).toBe(undefined)

  await stageVersion(updates)
  // The second click is refused because the first has set `installing` before it returned,
  // although the drafts are still pending.
  expect([service.installUpdate(), service.installUpdate(), service.isInstalling()]).toEqual([
    true,
    false,
    true,
  ])
  // A rejected `mayEnd` does not stop the installation: it is logged and the quit follows. Only an
  // answer of false cancels.
  setImmediate(() => {
    isSaved = true
    drafts.reject(new Error('a window hangs'))
  })
  expect(await quit).toEqual({ isSaved: true, options: { isSilent: true, startsAgain: true } })
  expect(takeEvents()).toEqual([['update_install_confirmed', { version: '1.1.0', source: 'user' }]])
  expect(readMarker(updates)).toMatchObject({ targetVersion: '1.1.0', source: 'user' })
})

test('a user who would lose text and wants to continue is not interrupted, and can install later', async () => {
  // The first click is answered with no, the second with yes.
  const answers = [false, true]
  const updates = openUpdates({ needs: { mayEnd: async () => answers.shift() ?? true } })
  const { service } = updates
  await stageVersion(updates)
  let hasQuit = false
  const quit = nextQuit(updates).then(() => {
    hasQuit = true
  })
  service.installUpdate()
  await expect.poll(() => service.isInstalling()).toBe(false)
  // The marker is written before the question is asked, so its absence shows that the cancellation
  // has removed it. The staged version is kept, which is why the next click succeeds.
  expect([hasQuit, readMarker(updates), service.getStatus().error]).toEqual([false, undefined, undefined])
  expect(service.installUpdate()).toBe(true)
  await quit
})

// Each row gives the error text, the reported reason, the error class and whether the version can
// still be installed. A read-only volume clears the staged version, since another attempt from the
// same place would fail too.
test.for([
  ['EACCES: permission denied', 'quit_failed', 'permission_denied', true],
  ['EROFS: read-only file system', 'read_only_volume', 'read_only', false],
] as const)(
  'a quit that fails with %s is reported at once',
  async ([text, reason, errorClass, staysReady]) => {
    const updates = openUpdates()
    const { service, takeEvents } = updates
    await stageVersion(updates)
    const quit = nextQuit(updates, new Error(text))
    service.installUpdate()
    await quit
    // The first event is `update_install_confirmed`, which is tracked before the quit is tried.
    expect(takeEvents().slice(1)).toEqual([
      [
        'update_install_failed',
        {
          target_version: '1.1.0',
          running_version: '1.0.0',
          reason,
          age_days: 0,
          source: 'user',
          error_class: errorClass,
        },
      ],
    ])
    // The failure has been reported already; a marker left behind would let the next start report
    // on the same attempt.
    expect(readMarker(updates)).toBe(undefined)
    const { installing, downloaded, error, readOnlyVolume } = service.getStatus()
    expect([installing, downloaded, readOnlyVolume]).toEqual([false, staysReady, !staysReady])
    expect(error).toBe(staysReady ? text : undefined)
    expect(service.installUpdate()).toBe(staysReady)
  },
)

// Each row ends the download of 1.2.0 in another way and names the version installed then. A
// success gives 1.2.0; a failure, or 11 minutes without progress followed by a check, falls back
// to 1.1.0.
test.for([
  ['succeeds', ({ stage }) => stage(), '1.2.0'],
  ['fails', ({ fail }) => fail('The update is not signed'), '1.1.0'],
  [
    'stands still',
    async ({ clock, service }) => {
      await clock.advance(11 * 60_000)
      await service.checkForUpdates()
    },
    '1.1.0',
  ],
] as const satisfies readonly [string, (updates: Updates) => unknown, string][])(
  'on Windows an installation waits for a newer version that downloads, whether that %s',
  async ([, happen, installed]) => {
    const updates = openUpdates({ platform: 'win32' })
    const { service, clock, feed, takeEvents } = updates
    const quit = nextQuit(updates)
    await stageVersion(updates)
    feed.newest = '1.2.0'
    await service.checkForUpdates()
    // The click counts as accepted although nothing quits yet: the service notes the wish and
    // shows `installing` until the download has ended.
    expect([service.installUpdate(), service.isInstalling()]).toEqual([true, true])
    await clock.advance(1)
    // The marker has to wait as well, because the version to write into it is not settled before
    // the download ends.
    expect(readMarker(updates)).toBe(undefined)
    await happen(updates)
    expect(await quit).toEqual({ isSilent: false, startsAgain: true })
    expect(readMarker(updates)).toMatchObject({ targetVersion: installed, source: 'user' })
    expect(takeEvents().filter(([name]) => name === 'update_install_confirmed')).toHaveLength(1)
  },
)

test('elsewhere the installation begins at once, and the newer version is installed at the next start', async () => {
  const updates = openUpdates()
  const { service, feed, isDownloading } = updates
  const quit = nextQuit(updates)
  await stageVersion(updates)
  feed.newest = '1.2.0'
  await service.checkForUpdates()
  // The entries are evaluated from left to right: the download runs before the click and is
  // abandoned within it. Otherwise 1.2.0 could be complete by the time of the quit and be
  // installed under the name of 1.1.0.
  expect([isDownloading(), service.installUpdate(), isDownloading()]).toEqual([true, true, false])
  await quit
  expect(readMarker(updates)).toMatchObject({ targetVersion: '1.1.0' })
  expect(service.getStatus()).toMatchObject({ version: '1.1.0', downloaded: true, installing: true })
})

test('a check that is still running at the click does not change what is installed', async () => {
  const updates = openUpdates()
  const { service, feed, isDownloading, updater } = updates
  const quit = nextQuit(updates)
  await stageVersion(updates)
  feed.newest = '1.2.0'
  // Puts the click inside the check, after the service has asked and before the updater answers
  // with 1.2.0. The answer then meets a running installation and must neither start a download nor
  // change the version shown.
  const check = updater.check
  updater.check = () => {
    service.installUpdate()
    return check()
  }
  await service.checkForUpdates()
  await quit
  expect([isDownloading(), readMarker(updates)]).toEqual([
    false,
    expect.objectContaining({ targetVersion: '1.1.0' }),
  ])
  expect(service.getStatus()).toMatchObject({ version: '1.1.0', downloaded: true, installing: true })
})

/** Opens a service on macOS, with an order for the installer and the processes that `pgrep` finds. */
const openOnMac = (commands: Readonly<Record<number, string>>, bundleAddress: (folder: string) => string) => {
  // Time moves only when the code pauses, so waiting for the installer process takes no real time.
  let nowMs = 0
  const ended: number[] = []
  const started: unknown[] = []
  const updates = openUpdates({
    platform: 'darwin',
    system: {
      isWritable: () => true,
      executablePath: '/Applications/Vedovud.app/Contents/MacOS/Vedovud',
      // The installer program counts as present, while other paths are looked up on the real disk.
      // A bundle address inside the test folder is therefore missing unless a test creates it.
      exists: path => path.endsWith('/ShipIt') || existsSync(path),
      run(program, words) {
        // `updates` is still being assigned when this object is built, so the folder can be read
        // only later, when a command runs.
        if (program === 'plutil') return `${bundleAddress(updates.folder)}\n`
        if (program === 'pgrep') return Object.keys(commands).join('\n')
        // Any other command is taken as a question about one process, with its id as the last
        // word.
        return commands[Number(words.at(-1))] ?? ''
      },
      endProcess: processId => void ended.push(processId),
      startDetached: (program, words) => started.push([program, ...words]),
      now: () => nowMs,
      pause: durationMs => {
        nowMs += durationMs
      },
    },
  })
  const caches = join(updates.folder, 'Library/Caches/example.viriroro.vedovud.ShipIt')
  const stateFile = join(caches, 'ShipItState.plist')
  mkdirSync(caches, { recursive: true })
  // The content does not matter, because the bundle address comes from the `plutil` answer above.
  // The file has to exist so that a withdrawn order can be seen to delete it.
  writeFileSync(stateFile, '')
  return { ...updates, stateFile, ended, started }
}

test('on macOS a staged version whose files are gone stays withdrawn if the newer one cannot be downloaded', async () => {
  const updates = openOnMac({}, folder => `file://${folder}/gone.app`)
  const { service, clock, feed, isDownloading, fail } = updates
  await stageVersion(updates)
  feed.newest = '1.2.0'
  await service.checkForUpdates()
  // The click finds the bundle gone, drops 1.1.0 and the running download, and starts a fresh
  // check. That download has nothing to fall back on, so its failure must not bring 1.1.0 back as
  // ready.
  expect(service.installUpdate()).toBe(false)
  await clock.advance(1)
  expect([isDownloading(), service.getStatus().downloaded]).toEqual([true, false])
  fail('The update cannot be prepared: ECONNRESET')
  expect([service.getStatus().downloaded, service.installUpdate()]).toEqual([false, false])
})

test('on macOS a staged version whose files are gone is downloaded again, instead of quitting for it', async () => {
  const commands: Record<number, string> = { 1: 'ShipIt', 12: 'ShipIt other.plist' }
  const updates = openOnMac(commands, folder => `file://${folder}/gone.app`)
  const { service, clock, stateFile, ended, isDownloading, takeEvents } = updates
  await stageVersion(updates)
  // `run` reads this same object, so the process appears from now on. It is the only one whose
  // command names this state file, hence 11 is ended while 1 and 12 are left alone.
  commands[11] = `ShipIt label ${stateFile}`
  expect(service.installUpdate()).toBe(false)
  expect(service.getStatus()).toMatchObject({ downloaded: false, error: 'staged update bundle missing' })
  expect([ended, existsSync(stateFile)]).toEqual([[11], false])
  // No `update_install_confirmed` here: the click has stopped before an installation began.
  expect(takeEvents()).toEqual([['update_staged_bundle_missing', { version: '1.1.0' }]])
  await clock.advance(1)
  expect([isDownloading(), service.isInstalling()]).toEqual([true, false])
})

// None of these addresses names a bundle that could be looked up: the bare root, a web address and
// a broken percent escape. Only a bundle known to be missing may stop an installation.
test.for(['file:///', 'https://vedovud.example/', 'file://%'])(
  'on macOS an unclear state of the staged version (%s) stops nothing, and its installer is started if the system does not do that',
  async address => {
    const updates = openOnMac({}, () => address)
    const { service, stateFile, started } = updates
    const quit = nextQuit(updates)
    await stageVersion(updates)
    expect(service.installUpdate()).toBe(true)
    await quit
    // `pgrep` finds no process, so the service starts the installer itself, with the label and the
    // state file as its arguments.
    expect(started).toEqual([
      [
        expect.stringMatching(/^\/Applications\/Vedovud\.app\/.*\/ShipIt$/),
        'example.viriroro.vedovud.ShipIt',
        stateFile,
      ],
    ])
  },
)

test('elsewhere a staged version whose files are gone is downloaded again once its installation has failed', async () => {
  const updates = openUpdates()
  const { service, isDownloading, stage } = updates
  await stageVersion(updates)
  // ENOENT is classed as `installer_missing`, which leads to a new download instead of leaving the
  // version ready. Outside macOS the files are not looked for before the quit, so this error is
  // the first sign.
  const quit = nextQuit(
    updates,
    new Error('The update cannot be installed: ENOENT: no such file or directory'),
  )
  service.installUpdate()
  await quit
  await expect.poll(isDownloading).toBe(true)
  expect([service.isInstalling(), service.installUpdate(), readMarker(updates)]).toEqual([
    false,
    false,
    undefined,
  ])
  stage()
  expect(service.installUpdate()).toBe(true)
})

test('the download page opens on the backend, with the reason for it', async () => {
  const opened: string[] = []
  const { service, takeEvents } = openUpdates({
    platform: 'darwin',
    system: { isWritable: () => false, userId: () => 501, ownerOf: () => 0 },
    needs: { openAddress: async address => void opened.push(address) },
  })
  await service.openDownloadPage()
  expect(opened).toEqual(['https://vedovud.example/vedovud?from=vedovud_desktop_reinstall'])
  expect(takeEvents()).toContainEqual([
    'update_reinstall_page_opened',
    { entry: 'unknown', reason: 'owner_mismatch' },
  ])
})

// The rows also fix which rule wins: a read-only text that mentions ShipIt is `spawn_failed`, the
// same words after EROFS are `read_only`, and an error code inside a longer word does not count.
test.for([
  ["EACCES: permission denied, open 'C:\\Users\\ann'", 'permission_denied'],
  ['spawn ENOENT', 'installer_missing'],
  ['The file is being used by another process', 'file_locked'],
  ['ShipIt: read-only file system', 'spawn_failed'],
  ['EROFS: read-only file system', 'read_only'],
  ['preeacces', 'other'],
] as const)('%s is reported as %s', ([text, errorClass]) =>
  expect(classifyInstallError(text)).toBe(errorClass),
)
