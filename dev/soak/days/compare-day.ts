// Compares the lists of a window with the server's folders at the end of a random day.

import { setTimeout as pause } from 'node:timers/promises'
import { findFolderById } from '#shared/mail/folder-tree.ts'
import type { Day } from './open-day.ts'
import { type FiledMessage, PLACES } from './servers.ts'
import { compareWriting, type Writing } from './writing.ts'

const LIMIT_MS = 3000
const MINUTES_MS = 10 * 60_000
const LOOK_PAUSE_MS = 100

const textOf = ({ subject, unread, starred }: FiledMessage) =>
  `${subject}${unread ? ' unread' : ''}${starred ? ' starred' : ''}`

const compare = async (day: Day, writing: Writing): Promise<readonly string[]> => {
  const { server, call, accountId } = day
  const differences = [...(await compareWriting(day, writing))]
  const badges = await readBadges(day)
  const report = (what: string, shown: unknown, expected: unknown) => {
    if (`${shown}` !== `${expected}`) differences.push(`${what}: shown ${shown}; on the server ${expected}`)
  }
  for (const place of [...PLACES, ...(server.readStarred ? (['starred'] as const) : [])]) {
    const messages = await (place === 'starred' ? server.readStarred?.() : server.read(place))
    const rows = await day.list(place)
    const shown = rows.map(({ subject = '', unread, isStarred }) =>
      textOf({ subject, unread: Boolean(unread), starred: Boolean(isStarred) }),
    )
    report(place, shown.toSorted(), messages?.map(textOf).toSorted())
    if (place === 'inbox' || place === 'own')
      for (const row of rows) {
        const folderId = server.folderIds[place]
        const conversation = server.listConversation?.(row.subject ?? '')
        if (!conversation || !row.threadId) continue
        const members = await call.getLocalThreadMembers({ accountId, threadId: row.threadId, folderId })
        const found = members.success && members.data.map(({ subject }) => subject).toSorted()
        report(`conversation of ${row.subject} from ${place}`, found, conversation.toSorted())
      }
    const unreadCount = messages?.filter(({ unread }) => unread).length
    if (place === 'inbox') {
      const badge = await call.countInboxUnread({ accountId })
      report('badge', badge.success && badge.data.count, unreadCount)
    } else if (place === 'own' || place === 'spam') report(`badge of ${place}`, badges(place), unreadCount)
  }
  return differences
}

/**
 * Reads the unread counts that a window shows: the server's last count, or the one with which the main
 * process replaces it.
 */
const readBadges = async ({ call, server, accountId, mailbox }: Day) => {
  await call.refreshUnreadCounts({ force: true })
  const masked = await call.maskedFolderUnread()
  return (place: 'own' | 'spam'): number | null | undefined => {
    const folderId = server.folderIds[place]
    const override =
      masked.success &&
      masked.data.overrides.find(each => each.accountId === accountId && each.folderId === folderId)
    if (override) return override.unread
    return findFolderById(mailbox.accounts.get(accountId), folderId)?.unreadCount
  }
}

const untilEqual = async (day: Day, writing: Writing, when: string): Promise<readonly string[]> => {
  const startMs = performance.now()
  for (;;) {
    const differences = await compare(day, writing)
    if (differences.length === 0) return []
    if (performance.now() - startMs > LIMIT_MS) return differences.map(text => `${when}: ${text}`)
    await pause(LOOK_PAUSE_MS)
    await day.visit()
  }
}

/**
 * Returns the differences after everything has arrived, and again after the queue has released the changes
 * that it has sent. Some differences only end when the rows have been on the screen for a while.
 */
export const compareDay = async (day: Day, writing: Writing): Promise<readonly string[]> => {
  await day.untilSettled()
  await day.visit()
  const atOnce = await untilEqual(day, writing, 'settled')
  await endChangeProtection(day)
  const later = (await compare(day, writing)).map(text => `minutes later: ${text}`)
  if (later.length === 0 && day.provider !== 'outlook') return atOnce
  if (later.length === 0) {
    if (atOnce.length > 0) console.log(`  late: ${atOnce.join('; ')}`)
    return []
  }
  await day.visit()
  await runMinutesLater(() => lookAtRows(day))
  const repaired = await compare(day, writing)
  if (repaired.length > 0) return [...atOnce, ...later, ...repaired]
  console.log(`  repaired: ${later.join('; ')}`)
  return []
}

/**
 * Ends the protection of sent changes, which normally takes five minutes. Until then a change of this device
 * may hide a later one of another device, because Outlook's feed can be late.
 */
export const endChangeProtection = (day: Day): Promise<void> =>
  runMinutesLater(() => day.stores().opsService.sweepExpiredConfirmed())

const lookAtRows = async ({ call, accountId, server }: Day): Promise<void> => {
  const range = { fromDate: new Date(0).toISOString(), toDate: new Date(Date.now()).toISOString() }
  for (const folderId of Object.values(server.folderIds))
    await call.reconcileViewport({ accountId, folderId, ...range })
}

/**
 * Runs `work` with a clock that is some minutes ahead, when sent changes no longer hide cached mail and a
 * repair leaves nothing out.
 */
const runMinutesLater = async (work: () => Promise<unknown>): Promise<void> => {
  const realNow = Date.now
  Date.now = () => realNow() + MINUTES_MS
  try {
    await work()
  } finally {
    Date.now = realNow
  }
}
