// What only the cache knows at the moment of a removal, and an undo needs later.

import { isGmailMarkLabel, isGmailUserLabel, isRestorableFolder } from '#shared/mail/folder-ids.ts'
import type { OpApply } from '#shared/types/op-queue.ts'
import type { OpsCacheBridge } from '../cache-bridge.ts'
import { hasStableMoveIds, removalReversible } from '../op-families.ts'

export type UndoContext = Pick<OpApply['archive'], 'wasInInbox' | 'physicalSourceFolder'>

type RemovedMessage = Readonly<{ emailId: string; sourceFolder?: string }>

/** By e-mail id, for the messages that need one. To be read before the removals are queued. */
export const _removalUndoContexts = async (
  cache: OpsCacheBridge | undefined,
  accountId: string,
  items: readonly RemovedMessage[],
): Promise<ReadonlyMap<string, UndoContext>> => {
  if (!cache || !removalReversible(accountId)) return new Map()
  const inbox = cache.resolveWellKnownFolderId(accountId, 'inbox')
  const tracksInbox = ({ sourceFolder }: RemovedMessage) =>
    !hasStableMoveIds(accountId) && inbox !== null && sourceFolder !== inbox
  const needy = items.filter(item => tracksInbox(item) || !isRestorableFolder(item.sourceFolder))
  if (needy.length === 0) return new Map()

  const emailIds = needy.map(({ emailId }) => emailId)
  const foldersById = await cache.listFolderIdsForEmails(accountId, emailIds)
  /** A snooze takes mail out of the inbox on this device only. */
  const isInInbox = async (emailId: string, folders: readonly string[]): Promise<boolean> =>
    inbox !== null &&
    (folders.includes(inbox) ||
      (folders.every(isNoGmailPlace) && (await cache.isSnoozeHidden(accountId, { emailId }))))
  const contextOf = async (item: RemovedMessage): Promise<UndoContext> => {
    const folders = foldersById.get(item.emailId) ?? []
    const wasInInbox = await isInInbox(item.emailId, folders)
    const physicalSourceFolder = wasInInbox ? inbox : folders.find(isRestorableFolder)
    return {
      ...(tracksInbox(item) && { wasInInbox }),
      ...(physicalSourceFolder && !isRestorableFolder(item.sourceFolder) && { physicalSourceFolder }),
    }
  }
  return new Map(await Promise.all(needy.map(async item => [item.emailId, await contextOf(item)] as const)))
}

const isNoGmailPlace = (folderId: string): boolean => isGmailUserLabel(folderId) || isGmailMarkLabel(folderId)
