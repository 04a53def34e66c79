// Writes the archive of a diagnostic bundle once, file by file.

import { once } from 'node:events'
import { createWriteStream, rmSync } from 'node:fs'
import { type FileHandle, open, rm } from 'node:fs/promises'
import { addAbortSignal, type Readable } from 'node:stream'
import { finished, pipeline } from 'node:stream/promises'
import type { ZipFile } from 'yazl'
import type { EnvProvider } from '#main/foundation/env-provider.ts'
import { messageOf } from '#shared/outside-values.ts'
import { _buildDiagnosticContext, _buildSystemInfo } from './bundle-facts.ts'
import { createBundleLog, elapsedSince } from './bundle-log.ts'
import type { BundleEntry, BundleOptions, DiagnosticBundle, SizeCapRecord } from './bundle-records.ts'
import { readDatabaseFile } from './database-hold.ts'

export type ArchivePass = Readonly<{
  zipPath: string
  options: BundleOptions
  environment: EnvProvider
  /** Logs and reports, in the order in which the archive contains them. */
  files: readonly BundleEntry[]
  databaseFiles: readonly BundleEntry[]
  sizeCap: SizeCapRecord
  rawBytes: number
  startedMs: number
}>

type Failure = Readonly<{ tag: string; error: unknown }>

const COMPRESSION = { compressionLevel: 6 }

/** The archives that lie on the disk at the moment. */
const archives = new Set<string>()

// Deletes what is left when somebody quits during an upload.
process.on('exit', () => {
  for (const path of archives) rmSync(path, { force: true })
})

export const abortError = (words: string): DOMException => new DOMException(words, 'AbortError')

/** Writes the archive. After a failure no file is left. */
export const _zipOnce = async (pass: ArchivePass): Promise<DiagnosticBundle> => {
  const { zipPath, options, rawBytes, sizeCap, startedMs } = pass
  const logLine = createBundleLog(options.uploadId)
  // Loaded on demand: most people never need it.
  const { ZipFile } = await import('yazl')
  const stopping = new AbortController()
  // Only the first reason counts.
  const stop = (tag: string, error: unknown): void => stopping.abort({ tag, error } satisfies Failure)
  const stopForCaller = (): void => stop('Bundle aborted', abortError('aborted by caller'))
  options.signal?.addEventListener('abort', stopForCaller)
  if (options.signal?.aborted) stopForCaller()

  const zip = new ZipFile()
  zip.on('error', error => stop('Archiver error', error))
  // Other users can write to the temporary folder, so the archive must be a new file that only its user can read.
  const archive = createWriteStream(zipPath, { flags: 'wx', mode: 0o600 })
  archive.once('open', () => archives.add(zipPath))
  archive.once('error', error => stop('WriteStream error', error))
  try {
    await Promise.all([
      pipeline(zip.outputStream, archive, { signal: stopping.signal }),
      fillArchive(zip, pass, stopping.signal).catch((error: unknown) => stop('Archiver error', error)),
    ])
    const size = archive.bytesWritten
    logLine('info', 'Bundle summary', {
      zip_path: zipPath,
      zip_bytes: size,
      raw_bytes: rawBytes,
      compression_ratio: rawBytes === 0 ? '-' : (size / rawBytes).toFixed(3),
      limit_bytes: sizeCap.limitBytes,
      elapsed_ms: elapsedSince(startedMs),
    })
    return { zipPath, size, rawBytes, sizeCap }
  } catch (thrown) {
    const { tag, error }: Failure = stopping.signal.reason ?? { tag: 'Archiver error', error: thrown }
    logLine('error', tag, { error: messageOf(error) })
    if (!archive.closed) await once(archive, 'close')
    if (archives.has(zipPath)) await cleanupTempFile(zipPath)
    throw error
  } finally {
    options.signal?.removeEventListener('abort', stopForCaller)
  }
}

/** Deletes an archive. One that cannot be deleted lies in the temporary folder, which the system empties. */
export const cleanupTempFile = async (path: string): Promise<void> => {
  await rm(path, { force: true }).catch(() => {})
  archives.delete(path)
}

const fillArchive = async (zip: ZipFile, pass: ArchivePass, signal: AbortSignal): Promise<void> => {
  const { files, databaseFiles, options, environment, sizeCap, rawBytes } = pass
  let bytesProcessed = 0
  const enclose = async ({ archiveName, bytes }: BundleEntry, content: Readable): Promise<void> => {
    zip.addReadStream(addAbortSignal(signal, content), archiveName, COMPRESSION)
    await finished(content)
    bytesProcessed += bytes
    options.onProgress?.({ stage: 'compressing', bytesProcessed, bytesTotal: rawBytes })
  }

  for (const entry of files) {
    // Old logs and reports can be deleted at any time.
    const file: FileHandle | undefined = await open(entry.absolutePath).catch(() => undefined)
    // Reads no further than the listed size, because a log grows while it is read.
    if (file) await enclose(entry, file.createReadStream({ end: entry.bytes - 1 }))
  }
  const addText = (name: string, text: string): void => zip.addBuffer(Buffer.from(text), name, COMPRESSION)
  addText('system-info.txt', _buildSystemInfo(environment))
  addText('diagnostic-context.json', _buildDiagnosticContext(options, sizeCap, environment))
  if (options.screenshot?.length)
    zip.addBuffer(Buffer.from(options.screenshot), 'screenshot.jpg', COMPRESSION)
  for (const entry of databaseFiles)
    await enclose(entry, readDatabaseFile(entry.absolutePath, entry.bytes, signal))
  zip.end()
}
