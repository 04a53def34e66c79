// Reads the unread counts of all folders with a much smaller request than a list of the accounts.

import { getLogger } from '#main/foundation/logger.ts'
import { isRecord } from '#shared/outside-values.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { parseComputedAt, takeDeviceTime } from '../actions/write-timing.ts'
import type { DirectRoute } from '../direct/direct-route.ts'
import type { MailApi } from '../mail-api.ts'
import { unwrapAnswer } from '../transport/envelope.ts'

/** Keyed by folder id. */
type FolderCounts = Readonly<Record<string, number>>
/** Keyed by account id. */
type UnreadCounts = Readonly<Record<string, FolderCounts>>

const ACTION = 'getUnreadCounts'
const PATH = '/api/vu-zodar/mailbox/folders/unread-counts'

const log = getLogger('main')

const computedAt = new WeakMap<UnreadCounts, Readonly<Record<string, number>>>()

/**
 * Returns when each account's provider was asked, in epoch milliseconds. Only the very object that
 * `getUnreadCounts` returned has these times, not a copy.
 */
export const computedAtOf = (counts: UnreadCounts): Readonly<Record<string, number>> =>
  computedAt.get(counts) ?? {}

export const unreadCounts = ({ transport, direct }: MailApi) => ({
  /**
   * Counts unread mail. Without the backend, returns only the accounts to which this device connects
   * directly, and rejects when there are none.
   */
  async getUnreadCounts(): Promise<UnreadCounts> {
    const query = direct.runtime() && { client_imap: true }
    const request = transport.get(ACTION, PATH, query).then(client => unwrapAnswer(client, ACTION))
    const [outcome] = await Promise.allSettled([request])
    const answer = outcome.status === 'fulfilled' ? outcome.value : {}
    const counts = parseCounts(answer)
    const instants = new Map(Object.entries(parseComputedAt(answer)))

    const countAnew = async (accountId: string): Promise<void> => {
      counts.delete(accountId)
      instants.delete(accountId)
      const startedAt = takeDeviceTime()
      const counted = await countOnDevice(direct, accountId)
      if (!counted) return
      counts.set(accountId, counted)
      instants.set(accountId, startedAt)
    }
    await Promise.all(direct.runtime()?.activeAccountIds().map(countAnew) ?? [])
    if (outcome.status === 'rejected' && counts.size === 0) throw outcome.reason

    const result = Object.fromEntries(counts)
    computedAt.set(result, Object.fromEntries(instants))
    return result
  },
})

/** Reads the counts by account. Older servers send the accounts at the top of the answer. */
const parseCounts = ({ computed_at: _instants, ...answer }: WireRecord): Map<string, FolderCounts> => {
  const accounts = Object.entries([answer.counts, answer.data].find(isRecord) ?? answer)
  return new Map(
    accounts.flatMap(([accountId, folders]) =>
      isRecord(folders) ? [[accountId, validCounts(folders)]] : [],
    ),
  )
}

/** Reads valid counts. `Number` alone would turn a null into 0, which empties a badge. */
const validCounts = (folders: WireRecord): FolderCounts =>
  Object.fromEntries(
    Object.entries(folders).flatMap(([folderId, value]) => {
      const count = typeof value === 'string' && value.trim() !== '' ? Number(value) : value
      return typeof count === 'number' && Number.isSafeInteger(count) && count >= 0 ? [[folderId, count]] : []
    }),
  )

const countOnDevice = async (direct: DirectRoute, accountId: string): Promise<FolderCounts | null> => {
  try {
    const served = await direct._direct(accountId, ACTION, imap => imap.folders('background'))
    if (!served) return null
    return validCounts(Object.fromEntries(served.value.map(({ path, status }) => [path, status?.unseen])))
  } catch {
    log.debug('[MailApi] Native unread-count refresh unavailable', { accountId: shortHash(accountId) })
    return null
  }
}
