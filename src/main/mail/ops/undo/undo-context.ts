// Notes what only the cache knows at the moment of a removal, and an undo needs later.

import {
  GMAIL_SYNTHETIC_ARCHIVE_ID,
  isGmailMarkLabel,
  isGmailUserLabel,
  isRestorableFolder,
} from '#shared/mail/folder-ids.ts'
import type { OpApply } from '#shared/types/op-kinds.ts'
import type { OpsCacheBridge } from '../cache-bridge.ts'
import { hasStableMoveIds, RETURN_OP_TYPES, removalReversible } from '../op-families.ts'
import type { OpsRun } from '../ops-context.ts'

export type UndoContext = Pick<OpApply['archive'], 'wasInInbox' | 'physicalSourceFolder'>

type RemovedMessage = Readonly<{ emailId: string; sourceFolder?: string }>

/** Maps the messages that need a context to theirs. Must run before the removals are queued. */
export const _removalUndoContexts = async (
  { cache, opQueueStorage }: OpsRun,
  accountId: string,
  items: readonly RemovedMessage[],
): Promise<ReadonlyMap<string, UndoContext>> => {
  if (!cache || !removalReversible(accountId)) return new Map()
  const inbox = cache.resolveWellKnownFolderId(accountId, 'inbox')
  const hasLabels = !hasStableMoveIds(accountId) && inbox !== null
  const unclearItems = items.filter(({ sourceFolder }) => hasLabels || !isRestorableFolder(sourceFolder))
  if (unclearItems.length === 0) return new Map()

  const emailIds = unclearItems.map(({ emailId }) => emailId)
  // A failed read does not stop the removal. Only its undo is then less exact.
  const foldersById = await listFolders(cache, accountId, emailIds).catch(() => null)
  if (!foldersById) return new Map()
  /** True for snoozed mail as well: a snooze takes it out of the inbox on this device only. */
  const isInInbox = async (emailId: string, folders: readonly string[]): Promise<boolean> =>
    inbox !== null &&
    (folders.includes(inbox) ||
      (folders.every(isLabelOrMark) && (await cache.isSnoozeHidden(accountId, { emailId }))))
  // Gmail's inbox also shows what its conversations have elsewhere, such as the user's own answers.
  const seemOutside = unclearItems.filter(({ emailId, sourceFolder }) => {
    const folders = foldersById.get(emailId) ?? []
    return hasLabels && sourceFolder === inbox && !folders.includes(inbox) && !folders.every(isLabelOrMark)
  })
  // Mail that is on its way into the inbox is not there yet in the cache.
  const queued = seemOutside.length > 0 ? await opQueueStorage.listOutbox(accountId) : []
  const arrivals = queued.filter(
    ({ opType, status }) => status !== 'confirmed' && RETURN_OP_TYPES.has(opType),
  )
  const outside = new Set(
    seemOutside.filter(item => !arrivals.some(({ emailId }) => !emailId || emailId === item.emailId)),
  )
  const contextOf = async (item: RemovedMessage): Promise<UndoContext> => {
    const { emailId, sourceFolder } = item
    const isOutside = outside.has(item)
    if (hasLabels && sourceFolder === inbox && !isOutside) return {}
    const folders = foldersById.get(emailId) ?? []
    const wasInInbox = await isInInbox(emailId, folders)
    const physicalSourceFolder = wasInInbox ? inbox : findPlace(folders)
    const isSourceKnown = isRestorableFolder(sourceFolder) && !isOutside
    return {
      ...(hasLabels && { wasInInbox }),
      ...(physicalSourceFolder && !isSourceKnown && { physicalSourceFolder }),
    }
  }
  return new Map(
    await Promise.all(unclearItems.map(async item => [item.emailId, await contextOf(item)] as const)),
  )
}

const listFolders = async (
  cache: OpsCacheBridge,
  accountId: string,
  emailIds: readonly string[],
): Promise<ReadonlyMap<string, readonly string[]>> => {
  const foldersById = new Map(await cache.listFolderIdsForEmails(accountId, emailIds))
  const unplacedIds = emailIds.filter(id => !foldersById.has(id))
  if (unplacedIds.length === 0 || hasStableMoveIds(accountId)) return foldersById
  // Archived mail without any label comes into the cache with its conversation, and gets no folder there.
  for (const id of await cache.listUnlabelledEmails(unplacedIds))
    foldersById.set(id, [GMAIL_SYNTHETIC_ARCHIVE_ID])
  return foldersById
}

const isLabelOrMark = (folderId: string): boolean => isGmailUserLabel(folderId) || isGmailMarkLabel(folderId)

/**
 * Prefers a folder to a star or mark: that is no place, and the message would be missing from its folder until the next
 * sync.
 */
const findPlace = (folders: readonly string[]): string | undefined =>
  folders.find(id => isRestorableFolder(id) && !isGmailMarkLabel(id)) ?? folders.find(isRestorableFolder)
