// Manages the folders of the installed versions in `versions/`. A version is there whole or not at all, and the link
// `current` always leads to one of them.

import { execFile } from 'node:child_process'
import {
  accessSync,
  closeSync,
  existsSync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmdirSync,
  symlinkSync,
} from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { promisify } from 'node:util'

export type IsVersionNewer = (candidate: string, than: string) => boolean

const STAGING = /^\.staging-(?:(\d+)-)?/

export const versionFolderOf = (installation: string, version: string): string =>
  join(installation, 'versions', version)

/**
 * Creates a folder for what becomes a version, or was one. It belongs to this process: once that is gone, any other may
 * delete it.
 */
export const createStagingFolder = (installation: string): string => {
  const versions = join(installation, 'versions')
  mkdirSync(versions, { recursive: true })
  return mkdtempSync(join(versions, `.staging-${process.pid}-`))
}

/** Moves a complete version from the staging folder to its place. One that is already there goes into that folder. */
export const placeVersion = async (fresh: string, target: string, staging: string): Promise<void> => {
  if (existsSync(target)) await moveAway(target, staging)
  renameSync(fresh, target)
}

/**
 * Makes the next start run this version. The link changes in one step, so that there is no moment without a version.
 */
export const makeCurrent = (installation: string, version: string): void => {
  accessSync(join(versionFolderOf(installation, version), 'vedovud'))
  const staging = createStagingFolder(installation)
  const fresh = join(staging, 'current')
  symlinkSync(join('versions', version), fresh)
  renameSync(fresh, join(installation, 'current'))
  rmdirSync(staging)
  // Otherwise a power cut could bring back the old link, and its version may be gone by then.
  const folder = openSync(installation, 'r')
  fsyncSync(folder)
  closeSync(folder)
}

/** Returns the current version, or an empty text before the first installation. */
export const readCurrentVersion = (installation: string): string => {
  const link = join(installation, 'current')
  return lstatSync(link, { throwIfNoEntry: false }) ? basename(readlinkSync(link)) : ''
}

/**
 * Makes the files writable. A user may have made the installed ones read-only, and a copy from a read-only medium is.
 */
export const allowChanges = async (folder: string): Promise<void> =>
  void (await promisify(execFile)('chmod', ['-R', 'u+w', folder]))

/**
 * Deletes what a killed process has left, and all versions that are older than the one before the running one. That one
 * stays: its launcher may still be ending.
 */
export const removeLeftovers = async (
  installation: string,
  running: string,
  isNewer: IsVersionNewer,
): Promise<void> => {
  const names = readdirSync(join(installation, 'versions'))
  const older = names.filter(name => isNewer(running, name))
  const outdated = older.filter(name => older.some(other => isNewer(other, name)))
  if (outdated.length > 0) {
    const staging = createStagingFolder(installation)
    for (const name of outdated) await moveAway(versionFolderOf(installation, name), staging)
    await rm(staging, { recursive: true, force: true })
  }
  for (const name of names.filter(isAbandoned)) {
    const folder = versionFolderOf(installation, name)
    await allowChanges(folder)
    await rm(folder, { recursive: true, force: true })
  }
}

const isAbandoned = (name: string): boolean => {
  const [isStaging, owner] = STAGING.exec(name) ?? []
  return isStaging !== undefined && !isRunning(Number(owner))
}

const isRunning = (processId: number): boolean => {
  try {
    return process.kill(processId, 0)
  } catch {
    return false
  }
}

/** Moves a version away before it is deleted: a kill would otherwise leave half a version in its place. */
const moveAway = async (version: string, staging: string): Promise<void> => {
  await allowChanges(version)
  renameSync(version, join(staging, `old-${basename(version)}`))
}
