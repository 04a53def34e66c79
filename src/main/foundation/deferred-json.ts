// Writes small JSON files without blocking the main thread. Only one write per file runs at a time, and only the newest
// value follows it. Each file is written beside its target and renamed over it.

import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { getLogger } from './logger.ts'
import { syncFolder, syncFolderNow } from './sync-folder.ts'

type Waiter = Readonly<{ seq: number; resolve: () => void; reject: (error: unknown) => void }>

type DeferredWriteEntry = {
  /** The newest text that is not written yet. */
  text: string | undefined
  /** Increases with every value and every flush, so that a running write can tell that it is out of date. */
  seq: number
  writing: boolean
  waiters: Waiter[]
}

const log = getLogger('main')
const entries = new Map<string, DeferredWriteEntry>()

const temporaryPath = (path: string, kind: 'async' | 'quit'): string => `${path}.${kind}.tmp`

/** Resolves when the file contains this value or a newer one. Rejects when the write failed. */
export const scheduleDeferredJsonWriteSettled = (
  path: string,
  value: unknown,
  tag: string,
): Promise<void> => {
  const entry = enqueue(path, value)
  const settled = new Promise<void>((resolve, reject) => {
    entry.waiters.push({ seq: entry.seq, resolve, reject })
  })
  if (!entry.writing) void drain(path, entry, tag)
  return settled
}

/** For callers that need no result. Throws for a value that has no JSON form. */
export const scheduleDeferredJsonWrite = (path: string, value: unknown, tag: string): void => {
  const entry = enqueue(path, value)
  if (!entry.writing) void drain(path, entry, tag)
}

/** Writes everything that still waits, before it returns. */
export const flushDeferredJsonWritesSync = (): void => {
  for (const [path, entry] of entries) {
    if (entry.text === undefined) continue
    const text = entry.text
    entry.text = undefined
    entry.seq += 1
    try {
      // A running write may be about to rename its older text. Without its temporary file it can no longer do that.
      rmSync(temporaryPath(path, 'async'), { force: true })
      writeJsonTextSync(path, text)
      settle(entry, entry.seq)
    } catch (error) {
      log.warn('[DeferredJson] flush failed', { reason: error })
      settle(entry, entry.seq, error)
    }
  }
}

/** Writes beside the target and renames, so that a reader finds either the old or the new text. */
export const writeJsonTextSync = (path: string, text: string): void => {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(temporaryPath(path, 'quit'), text, { flush: true })
  renameSync(temporaryPath(path, 'quit'), path)
  syncFolderNow(dirname(path))
}

export const toJsonText = (value: unknown): string => {
  const text = JSON.stringify(value, null, 2)
  if (text === undefined) throw new TypeError('The value has no JSON form')
  return `${text}\n`
}

const enqueue = (path: string, value: unknown): DeferredWriteEntry => {
  const text = toJsonText(value)
  const entry = entries.get(path) ?? { text: undefined, seq: 0, writing: false, waiters: [] }
  entries.set(path, entry)
  entry.text = text
  entry.seq += 1
  return entry
}

const settle = (entry: DeferredWriteEntry, upToSeq: number, error?: unknown): void => {
  const settled = entry.waiters.filter(waiter => waiter.seq <= upToSeq)
  entry.waiters = entry.waiters.filter(waiter => waiter.seq > upToSeq)
  for (const waiter of settled) error === undefined ? waiter.resolve() : waiter.reject(error)
}

const drain = async (path: string, entry: DeferredWriteEntry, tag: string): Promise<void> => {
  const temporary = temporaryPath(path, 'async')
  entry.writing = true
  while (entry.text !== undefined) {
    const { text, seq } = entry
    const isOvertaken = () => entry.seq !== seq
    try {
      await mkdir(dirname(path), { recursive: true })
      // Without a flush, a power failure can leave an empty file under the new name.
      await writeFile(temporary, text, { flush: true })
      if (isOvertaken()) {
        await rm(temporary, { force: true }).catch(() => undefined)
        continue
      }
      await rename(temporary, path)
      await syncFolder(dirname(path))
      settle(entry, seq)
    } catch (error) {
      // The flush has written this file and deleted the temporary one before the rename.
      if (isOvertaken() && (error as NodeJS.ErrnoException).code === 'ENOENT') continue
      log.warn(`[DeferredJson] ${tag} write failed`, { reason: error })
      if (!isOvertaken()) settle(entry, seq, error)
    }
    if (entry.text === text && !isOvertaken()) entry.text = undefined
  }
  entry.writing = false
}
