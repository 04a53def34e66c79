// Turns an offered release into a version that only has to become the current one. Everything happens in a staging
// folder: whatever fails or is killed, the installed versions stay as they are.

import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createWriteStream, existsSync } from 'node:fs'
import { mkdir, readFile, rm, statfs } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { createStagingFolder, placeVersion, versionFolderOf } from '../process/version-folders.ts'
import { failureOf, UnfitReleaseError, UpdaterError } from './updater-errors.ts'
import type { Installation, UpdateFile } from './updater-types.ts'

export type StagingOptions = Readonly<{
  installation: Installation
  version: string
  file: Pick<UpdateFile, 'size' | 'sha512'>
  signal: AbortSignal
  /** Called only if the version has to be downloaded. */
  openArchive(): Promise<AsyncIterable<Uint8Array>>
  onProgress(transferredBytes: number): void
}>

const TRIAL_LIMIT_MS = 60_000
/**
 * The free space that is needed, as a multiple of the archive's size: for the archive, its content, and some room for
 * mail that arrives meanwhile.
 */
const SPACE_FACTOR = 5

const run = promisify(execFile)

export const stageVersion = async (options: StagingOptions): Promise<void> => {
  const { installation, version, signal, openArchive } = options
  const target = versionFolderOf(installation.folder, version)
  // The version was left by a process that ended before it could install it.
  if (existsSync(target) && (await canStart(target, options))) return

  const staging = createStagingFolder(installation.folder)
  try {
    const [file, unpacked] = [join(staging, 'archive.tar.gz'), join(staging, 'unpacked')]
    await requireSpace(staging, options.file.size)
    await save(await openArchive(), file, options)
    await unpack(file, unpacked, signal)
    const fresh = join(unpacked, `vedovud-${version}`)
    await tryVersion(fresh, options)
    // The content has to be on the disk before the folder gets its name.
    await run('sync', ['--file-system', fresh], { signal })
    signal.throwIfAborted()
    await placeVersion(fresh, target, staging)
    await run('sync', [join(target, '..')])
  } catch (error) {
    throw failureOf('The update cannot be prepared', error)
  } finally {
    // What cannot be deleted now is deleted at a later start.
    await rm(staging, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined)
  }
}

/**
 * Throws if the disk has too little space. A download that fills it would keep new mail from being stored, again at
 * every attempt.
 */
const requireSpace = async (folder: string, archiveBytes: number): Promise<void> => {
  // Some network disks do not report their size, or refuse the question.
  const disk = await statfs(folder).catch(() => undefined)
  if (disk && disk.blocks > 0 && disk.bavail * disk.bsize < archiveBytes * SPACE_FACTOR)
    throw new UpdaterError('There is too little space on the disk for the update')
}

const save = async (
  archive: AsyncIterable<Uint8Array>,
  path: string,
  { file, signal, onProgress }: StagingOptions,
): Promise<void> => {
  const hash = createHash('sha512')
  let transferred = 0
  const check = async function* (chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      transferred += chunk.length
      if (transferred > file.size) throw new UpdaterError('The download is larger than announced')
      hash.update(chunk)
      onProgress(transferred)
      yield chunk
    }
  }
  try {
    await pipeline(archive, check, createWriteStream(path, { flags: 'wx' }), { signal })
  } catch (error) {
    throw failureOf('The download stopped', error)
  }
  if (transferred < file.size) throw new UpdaterError('The download ended too early')
  if (hash.digest('base64') !== file.sha512) throw new UpdaterError('The download is damaged')
}

const unpack = async (archive: string, folder: string, signal: AbortSignal): Promise<void> => {
  // The library is loaded with the first update.
  const { extract } = await import('tar')
  await mkdir(folder)
  await extract({
    file: archive,
    cwd: folder,
    strict: true,
    onEntry: ({ type }) => {
      signal.throwIfAborted()
      if (type !== 'File' && type !== 'Directory')
        throw new UpdaterError('The update holds something else than files and folders')
    },
  })
}

const canStart = (folder: string, options: StagingOptions): Promise<boolean> =>
  tryVersion(folder, options).then(
    () => true,
    () => false,
  )

const tryVersion = async (folder: string, { version, signal }: StagingOptions): Promise<void> => {
  const app = join(folder, 'app')
  const manifest = JSON.parse(await readFile(join(app, 'package.json'), 'utf8'))
  if (manifest.version !== version) throw new UpdaterError('The update holds another version than announced')
  const settings = { signal, timeout: TRIAL_LIMIT_MS, cwd: folder }
  try {
    await run(join(folder, 'node'), [join(app, 'src/launcher/try-start.ts')], settings)
  } catch (error) {
    const text = 'The new version does not start'
    // A version that was stopped, or took too long, has no exit code, and may start another time.
    const hasExited = error instanceof Error && 'code' in error && typeof error.code === 'number'
    if (hasExited) throw new UnfitReleaseError(text, { cause: error })
    throw new UpdaterError(text, { cause: error })
  }
}
