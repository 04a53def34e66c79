// Ends a start of the application that would disturb an update. On macOS a separate program replaces the application
// after its end and starts it again. If the user starts the old version meanwhile, it gives way, but only when every
// sign of an installation is there.

import { statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { envProvider } from '#main/foundation/env-provider.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import { messageOf } from '#shared/outside-values.ts'
import { appBundleOf, type InstallerSystem, thisSystem } from './installer-system.ts'
import { locateInstaller } from './mac-installer.ts'
import { persistPendingUpdateEventSync } from './update-marker.ts'
import { isVersionNewer } from './versions.ts'

/** What the check reads from the system. Reads throw when there is nothing to read. */
export type BootGuardIO = Readonly<{
  now(): number
  ownPid: number
  /** Returns the ids of the processes that look like the installer, one per line. */
  pgrepShipIt(): string
  statMtimeMs(path: string): number
  readPlistKey(path: string, key: string): string
  runningVersion: string
  ownBundlePath: string
  /** The file that tells the installer what to do. */
  statePath: string
  isNewer(candidate: string, than: string): boolean
}>

type Condition =
  'state_exists' | 'state_fresh' | 'launch_flag' | 'shipit_alive' | 'staged_newer' | 'target_match'

export type BootGuardVerdict = Readonly<{
  defer: boolean
  /** The condition that was not met, which ended the checks. */
  failedCondition: Condition | null
  stagedVersion: string | null
  conditionMs: Readonly<Partial<Record<Condition, number>>>
  totalMs: number
}>

export type GuardedLaunch = Readonly<{
  platform: NodeJS.Platform
  isPackaged: boolean
  variables: Readonly<Record<string, string | undefined>>
}>

const STATE_FRESH_MS = 10 * 60_000
const CLOCK_SKEW_MS = 60_000
const SUBPROCESS_TIMEOUT_MS = 1000

const thisLaunch: GuardedLaunch = {
  platform: process.platform,
  isPackaged: appFacts.isPackaged,
  variables: process.env,
}

/** Whether this start must end at once. Called before the log files are open. */
export const shouldDeferBootForPendingInstall = (launch = thisLaunch): boolean => {
  const { platform, isPackaged, variables } = launch
  const developerFolder = isPackaged ? undefined : variables.VEDOVUD_DEV_BOOT_GUARD_DIR
  if (!developerFolder && !(isPackaged && platform === 'darwin')) return false
  try {
    const io = buildRealIO(developerFolder)
    const verdict = evaluateBootGuard(io)
    if (verdict.defer) reportDeferredBoot(verdict, io.runningVersion)
    return verdict.defer
  } catch (error) {
    console.warn(`[BootGuard] Guard errored — proceeding with boot reason:${messageOf(error)}`)
    return false
  }
}

export const evaluateBootGuard = (io: BootGuardIO): BootGuardVerdict => {
  const startedAtMs = performance.now()
  const conditionMs: Partial<Record<Condition, number>> = {}
  let stagedVersion: string | null = null
  const conclude = (failedCondition: Condition | null): BootGuardVerdict => ({
    defer: failedCondition === null,
    failedCondition,
    stagedVersion,
    conditionMs,
    totalMs: elapsedMs(startedAtMs),
  })

  const checks: readonly (readonly [Condition, () => boolean])[] = [
    ['state_exists', () => Number.isFinite(io.statMtimeMs(io.statePath))],
    ['state_fresh', () => isStateFresh(io)],
    // An update that was only prepared in the background waits for the end of the application.
    ['launch_flag', () => io.readPlistKey(io.statePath, 'launchAfterInstallation') === 'true'],
    ['shipit_alive', () => isInstallerAlive(io)],
    [
      'staged_newer',
      () => {
        stagedVersion = readNewerStagedVersion(io)
        return stagedVersion !== null
      },
    ],
    ['target_match', () => isOwnBundleTheTarget(io)],
  ]
  for (const [condition, check] of checks) {
    const checkedAtMs = performance.now()
    const holds = succeeds(check)
    conditionMs[condition] = elapsedMs(checkedAtMs)
    if (!holds) return conclude(condition)
  }
  return conclude(null)
}

/** Reads from the real system, or from a folder that a developer names instead. */
export const buildRealIO = (developerFolder?: string, system: InstallerSystem = thisSystem): BootGuardIO => {
  const { label, stateFile } = locateInstaller(system, envProvider.bundleId)
  const userId = system.userId()
  const ofThisUser = userId === undefined ? [] : ['-U', String(userId)]
  return {
    now: Date.now,
    ownPid: process.pid,
    pgrepShipIt: () => system.run('pgrep', [...ofThisUser, '-f', label], SUBPROCESS_TIMEOUT_MS),
    statMtimeMs: path => statSync(path).mtimeMs,
    readPlistKey: (path, key) =>
      system.run('plutil', ['-extract', key, 'raw', '-o', '-', path], SUBPROCESS_TIMEOUT_MS).trim(),
    runningVersion: envProvider.appVersion,
    ownBundlePath: developerFolder ? join(developerFolder, 'Vedovud.app') : appBundleOf(system),
    statePath: developerFolder ? join(developerFolder, 'ShipItState.plist') : stateFile,
    isNewer: isVersionNewer,
  }
}

/** Returns false when the check throws, so that the start goes on. */
const succeeds = (check: () => boolean): boolean => {
  try {
    return check()
  } catch {
    return false
  }
}

const isStateFresh = (io: BootGuardIO): boolean => {
  const ageMs = io.now() - io.statMtimeMs(io.statePath)
  return ageMs <= STATE_FRESH_MS && -ageMs <= CLOCK_SKEW_MS
}

const isInstallerAlive = (io: BootGuardIO): boolean =>
  io
    .pgrepShipIt()
    .split('\n')
    .map(line => line.trim())
    .some(id => id !== '' && id !== String(io.ownPid))

const readNewerStagedVersion = (io: BootGuardIO): string | null => {
  const bundle = readBundlePath(io, 'updateBundleURL')
  const version = io.readPlistKey(join(bundle, 'Contents/Info.plist'), 'CFBundleShortVersionString')
  return io.isNewer(version, io.runningVersion) ? version : null
}

/**
 * Whether the installer replaces this copy of the application. If it replaces another one, there is no reason to wait.
 */
const isOwnBundleTheTarget = (io: BootGuardIO): boolean =>
  resolve(readBundlePath(io, 'targetBundleURL')) === resolve(io.ownBundlePath)

/** Throws unless the address is that of a file. */
const readBundlePath = (io: BootGuardIO, key: string): string =>
  fileURLToPath(io.readPlistKey(io.statePath, key))

const reportDeferredBoot = (verdict: BootGuardVerdict, runningVersion: string): void => {
  const { stagedVersion, conditionMs, totalMs } = verdict
  console.warn(
    `[BootGuard] Boot deferred for in-flight install staged_version:${stagedVersion} ` +
      `running_version:${runningVersion} total_ms:${totalMs}`,
  )
  const msOf = (condition: Condition) => conditionMs[condition] ?? -1
  persistPendingUpdateEventSync('update_boot_deferred', {
    staged_version: stagedVersion ?? '',
    running_version: runningVersion,
    total_ms: totalMs,
    ms_state: msOf('state_exists'),
    ms_fresh: msOf('state_fresh'),
    ms_flag: msOf('launch_flag'),
    ms_shipit: msOf('shipit_alive'),
    ms_staged: msOf('staged_newer'),
    ms_target: msOf('target_match'),
  })
}

const elapsedMs = (sinceMs: number): number => Math.round(performance.now() - sinceMs)
