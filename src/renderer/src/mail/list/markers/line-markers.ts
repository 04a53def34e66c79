// The marks of a line: drafts, files, other folders, and whether the user has replied.

import { watch } from 'vue'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { resolveFolderId } from '#shared/mail/folder-tree.ts'
import type { ThreadMetadata } from '#shared/types/email.ts'
import { type FolderChip, listFolderChips } from '../../folder-chips.ts'
import { isOutboundView } from '../grouping-rules.ts'
import { rowCarriesFiles, rowFolderIds } from '../line-rules.ts'
import type { ListModel } from '../list-model.ts'
import type { ListEntry, ThreadRow } from '../list-types.ts'
import { findRowAccount, findSourceFolderId } from '../row-context.ts'
import { cachedMembers } from '../thread-rows.ts'
import { useFlagPulses } from './line-pulses.ts'
import { useResurfaceChips } from './resurface-chips.ts'

export type LineMarkers = ReturnType<typeof useLineMarkers>

/** The marks that change with time. All others follow from the line alone. */
export const useLineMarkers = (list: ListModel) => {
  // Returns nothing to show: it only sets up watchers, which end with the scope that calls this.
  useRepliedReport(list)
  return { ...useFlagPulses(list), ...useResurfaceChips(list) }
}

/** Whether a line shows the draft mark. A conversation in the inbox also shows it for a draft that lies in Drafts. */
export const rowHasDraftIndicator = (list: ListModel, { email, row, isThreadMember }: ListEntry): boolean => {
  if (isThreadMember) return email.isDraft
  // The metadata is asked only when the row has no summary. A hasDraft of false from either one is
  // final, even if the message itself is a draft; the message decides only when hasDraft is
  // missing.
  return (row.summary ?? metadataOf(list, row))?.hasDraft ?? email.isDraft
}

export const entryHasFailedDraft = (
  { props: { failedDraftIds } }: ListModel,
  { email, row, isThreadMember }: ListEntry,
): boolean => {
  if (!failedDraftIds?.size) return false
  // A row also answers for its members, so a draft that failed inside a closed conversation is
  // still seen. An opened member answers for itself alone.
  return [email, ...(isThreadMember ? [] : row.members)].some(({ id }) => failedDraftIds.has(id))
}

export const entryHasAttachments = (list: ListModel, { email, row, isThreadMember }: ListEntry): boolean => {
  const conversations = list.conversations.value
  return rowCarriesFiles({
    email,
    isThreadMember,
    folderGroupsConversations: !conversations.isStandalone,
    threadId: row.representative.threadId,
    members: row.members,
    cached: cachedMembers(row, conversations),
    meta: metadataOf(list, row),
  })
}

export const entryHasReply = (list: ListModel, { row, isThreadMember }: ListEntry): boolean =>
  !isThreadMember && rowHasReply(list, row)

export const rowFolderChips = (list: ListModel, entry: ListEntry): readonly FolderChip[] => {
  const { props, store } = list
  if (!appPreferences.showFolderChips || props.isScheduled || props.isSnoozedView) return []
  const { email, row, isThreadMember } = entry
  const hasAccountId = Boolean(email.accountId || row.representative.accountId)
  // The active account stands in only when neither the message nor the representative names an
  // account. If one is named but is not in the store, the owner stays null, so the mail is not
  // credited to the active account.
  const owner = hasAccountId ? findRowAccount(list, entry) : store.activeAccount
  const folderIds = rowFolderIds({
    email,
    isThreadMember,
    members: row.members,
    ownerAccountId: owner?.id ?? null,
    draftsFolderId: resolveFolderId(owner, 'drafts'),
  })
  return listFolderChips(owner, folderIds, findSourceFolderId(list, owner))
}

/** Reports the replied rows as a usage event, once for each view, as soon as its first rows are loaded. */
const useRepliedReport = (list: ListModel): void => {
  const { props, store, threadRows } = list
  let isReported = false
  // Builds a new array each time, so a change of any one of the three values counts as a new view.
  const view = () => [props.folderKey, props.folderId, store.activeAccountId]
  watch(
    view,
    () => {
      // Runs at the moment of the change, ahead of the report below, which waits until after the
      // render. Without it only the first view would ever be reported.
      isReported = false
    },
    { flush: 'sync' },
  )
  watch(
    [view, () => props.emails, () => props.threadsMetadata, () => props.loading],
    () => {
      const rows = threadRows.value
      // Returning here leaves isReported false, so a view that is still loading or empty gets
      // another try at the next change. Once it has reported, later metadata does not correct the
      // count.
      if (isReported || props.loading || isOutboundView(props) || rows.length === 0) return
      isReported = true
      track('mail_replied_indicator_rendered', {
        rows: rows.length,
        replied: rows.filter(row => rowHasReply(list, row)).length,
        folder_kind: props.folderKey ?? 'custom',
      })
    },
    { immediate: true, flush: 'post' },
  )
}

const rowHasReply = (list: ListModel, row: ThreadRow): boolean => metadataOf(list, row)?.hasReplied ?? false

/**
 * Undefined when nothing is known of the thread. Each caller then has its own fallback: the draft
 * mark asks the message, and the reply mark counts as absent.
 */
const metadataOf = ({ props }: ListModel, { representative }: ThreadRow): ThreadMetadata | undefined =>
  props.threadsMetadata.get(representative.threadId ?? '')
