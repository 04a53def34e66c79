// Compares the cache with the servers: all messages and flags, as far back as each folder was loaded.

import { setTimeout as pause } from 'node:timers/promises'
import { listWatchedFolders, readCursor, updateFolders, type WatchedFolder } from './folders.ts'
import type { World } from './world.ts'

type CachedMessage = Readonly<{ id: string; dateMs: number; unread: number; starred: number }>

type Difference = Readonly<{ folder: WatchedFolder; text: string; dateMs?: number }>

const LOOK_PAUSE_MS = 300
/** How long the change feeds may take. A folder is not synced twice within 5 s. */
const FEED_LIMIT_MS = 7000
/** How long all differences may take to disappear. A repair leaves out what was written in the last 15 s. */
const LIMIT_MS = 60_000

/**
 * Visits every folder until the cache equals the servers. Returns a line for the log, or throws the remaining
 * differences.
 */
export const waitForEqualCache = async (world: World): Promise<string> => {
  const startMs = performance.now()
  const repaired = new Set<string>()
  for (;;) {
    await updateFolders(world)
    const { differences, compared } = await compareFolders(world)
    const waitedMs = performance.now() - startMs
    if (differences.length === 0)
      return `${compared} messages equal after ${(waitedMs / 1000).toFixed(1)} s${[...repaired].map(text => `\n    repaired: ${text}`).join('')}`
    if (waitedMs > LIMIT_MS)
      throw new Error(`The cache still differs from the servers:\n${differences.map(describe).join('\n')}`)
    if (waitedMs > FEED_LIMIT_MS)
      for (const difference of differences) {
        repaired.add(describe(difference))
        await lookAt(world, difference)
      }
    await pause(LOOK_PAUSE_MS)
  }
}

const describe = ({ folder, text }: Difference): string => `${folder.name}: ${text}`

/** Reads the rows around a difference, as the list does for the rows on the screen. */
const lookAt = async ({ callMail }: World, { folder, dateMs }: Difference): Promise<void> => {
  if (dateMs === undefined) return
  const [fromDate, toDate] = [
    new Date(dateMs - 60_000).toISOString(),
    new Date(dateMs + 60_000).toISOString(),
  ]
  await callMail('reconcileViewport', { ...folder.key, fromDate, toDate })
}

const compareFolders = async (world: World) => {
  const differences: Difference[] = []
  let compared = 0
  for (const folder of listWatchedFolders(world)) {
    const cursor = readCursor(world, folder)
    if (!cursor) {
      differences.push({ folder, text: 'not loaded' })
      continue
    }
    const floorMs = cursor.hasMore ? (cursor.floorMs ?? Infinity) : -Infinity
    const cached = new Map(readCached(world, folder).map(message => [message.id, message]))
    const report = (what: string, { id, dateMs }: Pick<CachedMessage, 'id' | 'dateMs'>) =>
      differences.push({
        folder,
        dateMs,
        text: `${what} ${id} of ${new Date(dateMs).toISOString()}`,
      })

    for (const message of await folder.client.list(folder.key.folderId)) {
      const row = cached.get(message.id)
      cached.delete(message.id)
      if (message.dateMs <= floorMs) continue
      compared++
      if (!row) report('lacks', message)
      else if (Boolean(row.unread) !== message.unread) report('wrong read mark on', message)
      else if (Boolean(row.starred) !== message.starred) report('wrong star on', message)
    }
    for (const row of cached.values()) if (row.dateMs > floorMs) report('still has', row)
  }
  return { differences, compared }
}

const readCached = ({ query }: World, { key }: WatchedFolder) =>
  query<CachedMessage>(
    `SELECT id, date_ts AS dateMs, unread, is_starred AS starred FROM email_folders AS place
     JOIN emails ON id = email_id WHERE place.account_id = ? AND folder_id = ?`,
    key.accountId,
    key.folderId,
  )
