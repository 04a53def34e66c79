// Makes sure that an update is installed on macOS, where a separate program replaces the application once that has
// ended. Sometimes the system does not start that program, or the files that it should install are gone.

import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { getLogger } from '#main/foundation/logger.ts'
import { appBundleOf, type InstallerSystem } from './installer-system.ts'

type InstallerPlace = Readonly<{ label: string; stateFile: string; program: string }>

const START_LIMIT_MS = 3000
const POLL_PAUSE_MS = 200
const LIST_LIMIT_MS = 1000
const READ_LIMIT_MS = 2000

const log = getLogger('main')

/** Returns where the installer lies, and which file tells it what to do. */
export const locateInstaller = (system: InstallerSystem, bundleId: string): InstallerPlace => {
  const label = `${bundleId}.ShipIt`
  return {
    label,
    stateFile: join(system.homeFolder, 'Library/Caches', label, 'ShipItState.plist'),
    program: join(appBundleOf(system), 'Contents/Frameworks/Updater.framework/Versions/A/Resources/ShipIt'),
  }
}

/** Starts the installer when the system does not. Called after the quit has begun. */
export const ensureInstallerRuns = (system: InstallerSystem, bundleId: string): void => {
  const { label } = locateInstaller(system, bundleId)
  const startedAtMs = system.now()
  const elapsedMs = () => Math.round(system.now() - startedAtMs)
  log.info('[Updater] Synchronously polling for ShipIt (up to 3s)...')
  while (elapsedMs() < START_LIMIT_MS) {
    const found = listProcesses(system, label)
    if (found) {
      log.info('[Updater] ShipIt detected', { pid: found, label, afterMs: elapsedMs() })
      return
    }
    system.pause(POLL_PAUSE_MS)
  }
  log.warn(`[Updater] ShipIt not detected after_ms:${elapsedMs()}, spawning ShipIt directly`)
  spawnShipItDirectly(system, bundleId)
}

const spawnShipItDirectly = (system: InstallerSystem, bundleId: string): void => {
  const { label, stateFile, program } = locateInstaller(system, bundleId)
  if (!system.exists(program)) {
    log.error('[Updater] ShipIt binary not found', { path: program })
    return
  }
  if (!system.exists(stateFile)) {
    log.error('[Updater] ShipItState.plist not found', { path: stateFile })
    return
  }
  try {
    log.info('[Updater] Spawning ShipIt directly', { binary: program, label, state: stateFile })
    const processId = system.startDetached(program, [label, stateFile])
    log.info('[Updater] ShipIt spawned directly', { pid: processId ?? 'unknown' })
    system.pause(START_LIMIT_MS)
    log.info('[Updater] ShipIt direct install wait complete, app will exit')
  } catch (error) {
    log.error('[Updater] Failed to spawn ShipIt directly', { reason: error })
  }
}

/** Returns the path of the new bundle if it is certainly missing. In every other case the installation goes on. */
export const findMissingBundle = (system: InstallerSystem, bundleId: string): string | undefined => {
  const { stateFile } = locateInstaller(system, bundleId)
  if (!system.exists(stateFile)) return undefined
  try {
    const words = ['-extract', 'updateBundleURL', 'raw', '-o', '-', stateFile]
    const address = system.run('plutil', words, READ_LIMIT_MS).trim()
    if (!address.startsWith('file://')) return undefined
    const bundle = fileURLToPath(address)
    return system.exists(bundle) ? undefined : bundle
  } catch (error) {
    log.warn('[Updater] Staged-bundle validation inconclusive', { reason: error })
    return undefined
  }
}

/** Ends the installers that still wait for the missing bundle, and deletes their orders. */
export const withdrawInstallOrder = (system: InstallerSystem, bundleId: string): void => {
  const { label, stateFile } = locateInstaller(system, bundleId)
  for (const line of listProcesses(system, label).split('\n')) {
    const processId = /^\d+$/.test(line) ? Number(line) : 0
    // The installers of other applications have other state files.
    if (processId > 1 && readCommandLine(system, processId).includes(stateFile)) endProcess(system, processId)
  }
  try {
    system.deleteFile(stateFile)
  } catch (error) {
    log.warn(`[Updater] ${dirname(stateFile)} cannot be cleared`, { reason: error })
  }
}

const endProcess = (system: InstallerSystem, processId: number): void => {
  try {
    system.endProcess(processId)
    log.warn('[Updater] Killed stale ShipIt', { pid: processId })
  } catch (error) {
    log.warn('[Updater] Stale ShipIt stays', { pid: processId, reason: error })
  }
}

/** Returns one process id per line. Empty when there is none. */
const listProcesses = (system: InstallerSystem, label: string): string =>
  runOrNothing(system, 'pgrep', ['-f', label])

const readCommandLine = (system: InstallerSystem, processId: number): string =>
  runOrNothing(system, 'ps', ['-o', 'command=', '-p', String(processId)])

const runOrNothing = (system: InstallerSystem, program: string, words: readonly string[]): string => {
  try {
    return system.run(program, words, LIST_LIMIT_MS).trim()
  } catch {
    return ''
  }
}
