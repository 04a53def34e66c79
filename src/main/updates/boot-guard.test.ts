/*
 * Tests when a start of the application gives way to an installation that is under way. The guard
 * uses its real reads, but a shell script takes the place of plutil and an idle Node process that
 * of the installer, so no real update is needed. beginInstallation() writes a folder that meets
 * the guard's conditions, and a case then spoils one of them. The last test starts the application
 * itself as a child process and reads the report it leaves.
 */
import { spawn, spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { beforeAll, expect, test } from 'vitest'
import { envProvider } from '#main/foundation/env-provider.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { buildRealIO, evaluateBootGuard, shouldDeferBootForPendingInstall } from './boot-guard.ts'
import { type InstallerSystem, thisSystem } from './installer-system.ts'

const MINUTE_MS = 60_000
/** Waits longer than a real start, because a machine that runs all tests can be slow. */
const patientSystem: InstallerSystem = {
  ...thisSystem,
  // The guard passes its own limit of one second as a third argument, which is dropped here.
  run: (program, words) => thisSystem.run(program, words, MINUTE_MS),
}

/** Reads lines such as "key = value". */
const PROPERTY_LIST_TOOL = '#!/bin/sh\nsed -n "s/^$2 = //p" "$6" | grep .\n'

beforeAll(() => {
  const programs = temporaryFolder()
  // The guard calls plutil with -extract, key, raw, -o, - and path, so the script finds the key in
  // $2 and the file in $6. The grep at its end makes the script fail for a missing key, where sed
  // alone would succeed with empty output.
  writeFileSync(join(programs, 'plutil'), PROPERTY_LIST_TOOL, { mode: 0o755 })
  const usualPath = process.env.PATH
  process.env.PATH = [programs, usualPath].join(delimiter)
  afterUse(() => {
    process.env.PATH = usualPath
  })
  // The guard searches with pgrep -f, which compares whole command lines, so this last word is
  // enough to pass for the installer. The interval only keeps the process alive.
  const words = ['-e', 'setInterval(() => {}, 60_000)', `${envProvider.bundleId}.ShipIt`]
  const installer = spawn(process.execPath, words, { stdio: 'ignore' })
  afterUse(() => installer.kill())
})

/** Creates the state in which version 99 is replacing the application. */
const beginInstallation = () => {
  const folder = temporaryFolder()
  // The space becomes %20 in the file address, so the guard finds the bundle only if it decodes
  // the address.
  const staged = join(folder, 'new version/Vedovud.app')
  const statePath = join(folder, 'ShipItState.plist')
  const writeState = (changes: Readonly<Record<string, string>> = {}) => {
    const state = {
      launchAfterInstallation: 'true',
      updateBundleURL: `${pathToFileURL(staged)}/`,
      targetBundleURL: `${pathToFileURL(join(folder, 'Vedovud.app'))}/`,
      ...changes,
    }
    const lines = Object.entries(state).map(([key, value]) => `${key} = ${value}\n`)
    writeFileSync(statePath, lines.join(''))
  }
  const stage = (version: string) =>
    writeFileSync(join(staged, 'Contents/Info.plist'), `CFBundleShortVersionString = ${version}\n`)
  // A negative age puts the file into the future. Writing the state again resets its date, so a
  // case must date it last.
  const dateState = (ageMs: number) => {
    const at = new Date(Date.now() - ageMs)
    utimesSync(statePath, at, at)
  }
  mkdirSync(join(staged, 'Contents'), { recursive: true })
  stage('99.0.0')
  writeState()
  return { folder, staged, statePath, writeState, stage, dateState }
}

type Installation = ReturnType<typeof beginInstallation>

// Each row names the condition that must end the checks, or null if the start gives way. The ages
// lie around the guard's limits of 10 minutes back and 1 minute ahead: 30 seconds ahead passes,
// while 11 minutes back and 2 minutes ahead do not.
test.for<[string, string | null, (installation: Installation) => void]>([
  ['everything speaks for it', null, () => {}],
  ['the clock was set back a little', null, ({ dateState }) => dateState(-MINUTE_MS / 2)],
  ['no installation was ordered', 'state_exists', ({ statePath }) => rmSync(statePath)],
  ['the order is old', 'state_fresh', ({ dateState }) => dateState(11 * MINUTE_MS)],
  ['the order is from the future', 'state_fresh', ({ dateState }) => dateState(-2 * MINUTE_MS)],
  [
    'the update was only prepared',
    'launch_flag',
    ({ writeState }) => writeState({ launchAfterInstallation: 'false' }),
  ],
  ['the new version is in place', 'staged_newer', ({ staged }) => rmSync(staged, { recursive: true })],
  ['the same version is installed', 'staged_newer', ({ stage }) => stage(envProvider.appVersion)],
  [
    'another copy is replaced',
    'target_match',
    ({ writeState }) => writeState({ targetBundleURL: 'file:///Applications/Vedovud.app/' }),
  ],
])('a start gives way to an installation or not: %s', ([, failedCondition, change]) => {
  const installation = beginInstallation()
  change(installation)
  const verdict = evaluateBootGuard(buildRealIO(installation.folder, patientSystem))
  expect(verdict).toMatchObject({ defer: failedCondition === null, failedCondition })
})

test('the starting process itself does not count as an installer', () => {
  // The blank lines matter too: an empty id differs from the own one and would otherwise count as
  // an installer.
  const pgrepShipIt = () => `${process.pid}\n\n`
  const verdict = evaluateBootGuard({
    ...buildRealIO(beginInstallation().folder, patientSystem),
    pgrepShipIt,
  })
  expect(verdict).toMatchObject({ defer: false, failedCondition: 'shipit_alive' })
})

// The folder describes an installation that is ready, so a guard that read it could defer. On
// darwin the checks really run against this machine's own state, which must not show an
// installation.
test("a packaged build ignores a developer's folder, and checks only on macOS", () => {
  const variables = { VEDOVUD_DEV_BOOT_GUARD_DIR: beginInstallation().folder }
  for (const platform of ['linux', 'win32', 'darwin'] as const)
    expect(shouldDeferBootForPendingInstall({ platform, isPackaged: true, variables })).toBe(false)
})

test('a start that gives way to an update ends before it opens anything, and leaves a report for the next one', () => {
  const userDataFolder = temporaryFolder()
  // The child process cannot be given patientSystem and keeps the limit of one second, so a script
  // answers for pgrep at once. The plutil script is still found, through the PATH set in
  // beforeAll.
  const quickPrograms = temporaryFolder()
  writeFileSync(join(quickPrograms, 'pgrep'), '#!/bin/sh\necho 4711\n', { mode: 0o755 })
  // The path is relative, so the tests must run from the root of the project.
  const { status, stderr } = spawnSync(process.execPath, ['src/main/main.mjs'], {
    env: {
      ...process.env,
      PATH: [quickPrograms, process.env.PATH].join(delimiter),
      VEDOVUD_USER_DATA_DIR: userDataFolder,
      VEDOVUD_DEV_BOOT_GUARD_DIR: beginInstallation().folder,
    },
    encoding: 'utf8',
    timeout: 30_000,
  })
  expect(stderr).toContain('[BootGuard] Boot deferred for in-flight install staged_version:99.0.0')
  expect(status).toBe(0)
  const [event] = JSON.parse(readFileSync(join(userDataFolder, 'update-events.json'), 'utf8'))
  expect(event).toMatchObject({ name: 'update_boot_deferred', props: { staged_version: '99.0.0' } })
  // A condition that was not checked is reported as -1, so six values from 0 up prove that all six
  // were reached.
  const durations = Object.entries(event.props).filter(([name]) => name.startsWith('ms_'))
  expect(durations).toHaveLength(6)
  expect(durations.every(([, ms]) => Number(ms) >= 0)).toBe(true)
})
