// Chooses the folders of an Outlook account that a tick polls. Poll times live in memory: after a restart every folder
// is due.

import { isRecent } from '#main/foundation/clock.ts'
import { _getOrCreateOutlookDeltaState } from '../sync-accounts.ts'
import type { SyncContext } from '../sync-types.ts'
import { isUsableLink } from './delta-links.ts'
import { _activeOutlookWellKnownKey, TRACKED_FOLDER_KEYS, type TrackedFolderKey } from './folder-keys.ts'

const OUTLOOK_FOLDER_POLL_MS: Readonly<Record<TrackedFolderKey, number>> = {
  inbox: 30_000,
  sentitems: 120_000,
  drafts: 120_000,
  archive: 300_000,
  junkemail: 300_000,
  deleteditems: 300_000,
}
const OUTLOOK_ACTIVE_FOLDER_POLL_MS = 30_000
/**
 * Polls a folder this much early. A poll ends after its tick began, and would otherwise just miss the tick that comes
 * one interval later.
 */
const OUTLOOK_DELTA_DUE_SLACK_MS = 5000

export type DueFolder = Readonly<{ key: TrackedFolderKey; link: string; wasMarked: boolean }>

/** Makes the next tick poll the folder, whatever its interval. */
export const markFolderDueNow = (sync: SyncContext, accountId: string, key: string): void => {
  sync.deltaDueNow.getOrInsert(accountId, new Set()).add(key)
}

/**
 * Lists the due folders in the order of their polls, and uses up their marks. A folder without a link keeps its mark.
 */
export const takeDueFolders = (
  sync: SyncContext,
  accountId: string,
  links: Readonly<Record<string, string | null>>,
): readonly DueFolder[] => {
  const { lastPolledAt } = _getOrCreateOutlookDeltaState(sync, accountId)
  const activeKey = _activeOutlookWellKnownKey(sync, accountId)
  const marked = sync.deltaDueNow.get(accountId)
  const due = TRACKED_FOLDER_KEYS.flatMap(key => {
    const link = links[key]
    if (!isUsableLink(link)) return []
    const intervalMs = key === activeKey ? OUTLOOK_ACTIVE_FOLDER_POLL_MS : OUTLOOK_FOLDER_POLL_MS[key]
    const isOld = !isRecent(lastPolledAt[key] ?? 0, sync.now(), intervalMs - OUTLOOK_DELTA_DUE_SLACK_MS)
    const wasMarked = marked?.delete(key) ?? false
    return isOld || wasMarked ? { key, link, wasMarked } : []
  })
  if (marked?.size === 0) sync.deltaDueNow.delete(accountId)
  return due
}
