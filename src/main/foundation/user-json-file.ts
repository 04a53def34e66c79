// A JSON file for each user that is kept after a sign-out. It contains what a screen shows before the server answers,
// or what still has to reach the server. A file object belongs to one user for good, so work that began for one never
// writes to another's file.

import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { userFileName } from '#shared/config/user-files.ts'
import { errorNameOf, isRecord, recordOf } from '#shared/outside-values.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import { getLogger } from './logger.ts'
import { replaceFile } from './replace-file.ts'

export type UserJsonFile = Readonly<{
  /**
   * Undefined when the file is missing, damaged or of another schema, so that a write may replace it. Rejects when it
   * cannot be read now, because its content may still be good.
   */
  read(): Promise<WireRecord | undefined>
  /** Replaces the whole file. After a rejection the old file is unchanged. */
  write(content: WireRecord): Promise<void>
}>

type UserJsonFileOptions = Readonly<{
  folder: string
  userId: string
  /** To be changed whenever the form of the content changes. */
  schema: number
  /** The beginning of the log lines. */
  tag: string
}>

const log = getLogger('main')

/**
 * The removal of old temporary files, by path. Every write waits for it, so that it never deletes the file of a newer
 * write.
 */
const leftoversRemoved = new Map<string, Promise<void>>()

/**
 * Does not access the file yet. Failures are logged here, so a caller that can do without the file need not log them.
 */
export const userJsonFile = ({ folder, userId, schema, tag }: UserJsonFileOptions): UserJsonFile => {
  const path = join(folder, `${userFileName(userId)}.json`)

  const logged = async <Result>(action: 'read' | 'write', work: () => Promise<Result>): Promise<Result> => {
    try {
      return await work()
    } catch (error) {
      log.warn(`${tag} ${action} failed`, { err: error })
      throw error
    }
  }

  const parse = (text: string): unknown => {
    try {
      return JSON.parse(text)
    } catch (error) {
      // The parser's message is not logged, because it quotes the file, which can contain mail.
      log.warn(`${tag} parse failed`, { err: errorNameOf(error) })
      return undefined
    }
  }

  return {
    read: async () => {
      const text = await logged('read', () => readIfPresent(path))
      const stored = text === undefined ? undefined : parse(text)
      if (!isRecord(stored) || stored.schema !== schema) return undefined
      const { schema: _, ...content } = stored
      return content
    },
    write: content =>
      logged('write', async () => {
        const text = JSON.stringify({ schema, ...content })
        await mkdir(folder, { recursive: true })
        await leftoversRemoved.getOrInsertComputed(path, removeLeftovers)
        await replaceFile(path, text)
      }),
  }
}

/** Removes the temporary files of processes that were killed during a write. They can contain mail. */
const removeLeftovers = async (path: string): Promise<void> => {
  const folder = dirname(path)
  try {
    for (const name of await readdir(folder))
      if (name.startsWith(`${basename(path)}.`) && name.endsWith('.tmp')) await rm(join(folder, name))
  } catch (error) {
    log.warn('Leftovers of a write stay', { err: error })
  }
}

const readIfPresent = async (path: string): Promise<string | undefined> => {
  try {
    return await readFile(path, 'utf8')
  } catch (error) {
    if (recordOf(error).code === 'ENOENT') return undefined
    throw error
  }
}
