// Moves mail to a folder, and offers to move it back.

import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import {
  GMAIL_SYNTHETIC_ARCHIVE_ID,
  isGmailMarkLabel,
  isGmailUserLabel,
  keepsGmailLabelOnMove,
} from '#shared/mail/folder-ids.ts'
import { resolveFolderId } from '#shared/mail/folder-tree.ts'
import { REMOVAL_UNDO_TOAST_MS } from '#shared/mail/limits.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { TargetFolder, ThreadChange } from '#shared/types/mail-changes.ts'
import { type MailDragPayload, scopeOfDrag } from '../../drag/mail-drag.ts'
import { labelForFolderId } from '../../folder-view.ts'
import { listFolderIds } from '../../store/email/change-target.ts'
import type { ActionSource, RemovalUndoItem } from '../../store/email/change-types.ts'
import type { createListFilters } from '../list-filters.ts'
import type { createUndoSend } from '../sending/undo-send.ts'
import type { createViewFlags } from '../view-flags.ts'
import type { createViewSwitch } from '../view-switch.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { createRemovalRunner } from './removal-runner.ts'

type Context = WorkspaceContext<
  | typeof createViewFlags
  | typeof createListFilters
  | typeof createUndoSend
  | typeof createViewSwitch
  | typeof createRemovalRunner
>

type ThreadMove = ThreadChange & TargetFolder
type BulkMove = TargetFolder & Readonly<{ ids: readonly string[] }>

type FinishedMove = TargetFolder &
  Readonly<{ count: number; ownerAccountId: string | undefined; undo: () => Promise<boolean> }>

export const createMoveActions = ({ store, list, mail, showMail, actions, findAccount }: Context) => {
  const user = useUserScope()
  const { t } = i18n.global

  const showMoveToast = ({ count, targetFolderId, ownerAccountId, undo }: FinishedMove): void => {
    const account = ownerAccountId ? findAccount(ownerAccountId) : store.activeAccount
    const folder = labelForFolderId(account, targetFolderId, t) ?? targetFolderId
    const moveBack = async (): Promise<void> => {
      const isSameUser = user.fence()
      if ((await undo()) || !isSameUser()) return
      user.showToast({
        tone: 'error',
        text: t('mail.toast.moveUndoFailed'),
        logKey: 'mail.toast.moveUndoFailed',
      })
    }
    user.showToast({
      text: t('mail.toast.movedTo', { n: count, folder }),
      duration: REMOVAL_UNDO_TOAST_MS,
      logKey: 'mail.toast.movedTo',
      action: { label: t('mail.toast.removalUndo'), onClick: moveBack },
      secondaryAction: {
        label: t('mail.toast.viewFolder'),
        onClick() {
          if (account)
            void callMain(main =>
              main.mail?.sendHeldMoves({ accountId: account.id, folderId: targetFolderId }),
            )
          // By then the user may be looking at the calendar.
          showMail()
          actions.dropListFilters()
          actions.navigateToView(account?.id ?? null, targetFolderId)
          // The inbox may show a tab in which the mail is not listed.
          store.activeCategory = 'all'
        },
      },
    })
  }

  /**
   * Lists what an undo moves back, message by message. Moving the whole conversation back would take more along than
   * had been moved: at Gmail the user's replies, what was deleted meanwhile, and its new label; elsewhere what came
   * into the folder later. Empty when the cache lacks some of its messages: they would be left behind.
   */
  const listMembersToReturn = async (move: ThreadMove): Promise<readonly RemovalUndoItem[]> => {
    const { threadId, accountId, sourceFolderId, targetFolderId } = move
    const members = await mail
      .getLocalThreadMembers({ threadId, accountId, folderId: sourceFolderId, headersOnly: true })
      .catch(() => [])
    if (members.length < (store.threadsMetadata.get(threadId)?.messageCount ?? 0)) return []
    const isGmail = providerKindFromAccountId(accountId) === 'gmail'
    return members.flatMap(member => {
      const folderIds = listFolderIds(member)
      const place = isGmail ? findGmailPlace(folderIds, sourceFolderId) : sourceFolderId
      const hasMoved = place && place !== targetFolderId && (isGmail || folderIds.includes(place))
      const inboxLabelId = isGmail ? findInboxLabel(folderIds, sourceFolderId) : undefined
      return hasMoved ? [{ emailId: member.id, accountId, restoreFolderId: place, inboxLabelId }] : []
    })
  }

  const moveThread = async (move: ThreadMove, knownCount: number): Promise<boolean> => {
    const { threadId, accountId, sourceFolderId, targetFolderId } = move
    // Read before the move, as the metadata is dropped with the conversation's last row.
    const count = store.threadsMetadata.get(threadId)?.messageCount || knownCount
    const members = await listMembersToReturn(move)
    const memberIds = actions.threadRemovalIds(
      threadId,
      members.map(({ emailId }) => emailId),
    )
    if (!(await store.threadMove(move))) return false
    actions.cancelArchiveAfterSend(memberIds)
    const back = { sourceFolderId: targetFolderId, targetFolderId: findWayBack(accountId, sourceFolderId) }
    const undo = () =>
      members.length > 0
        ? undoMove(members, targetFolderId, move.source)
        : store.threadMove({ ...move, ...back })
    showMoveToast({ count, targetFolderId, ownerAccountId: accountId, undo })
    return true
  }

  const moveListedThread = (move: ThreadMove, memberIds: readonly string[]): Promise<boolean> => {
    const account = findAccount(move.accountId)
    const bins = [resolveFolderId(account, 'trash'), resolveFolderId(account, 'spam')]
    // The draft of a reply stays in Drafts, unless its conversation is deleted.
    const listRemovedIds = bins.includes(move.targetFolderId)
      ? actions.threadRemovalIds
      : actions.threadIdsWithoutOpenDraft
    return actions.runRemoval(listRemovedIds(move.threadId, memberIds), () =>
      moveThread(move, memberIds.length),
    )
  }

  const undoMove = (items: readonly RemovalUndoItem[], movedToFolderId: string, source?: string) => {
    // Mail that returns from there has all its labels again.
    const isFromBin = ['TRASH', 'SPAM'].includes(movedToFolderId)
    actions.markStaying(items.map(({ emailId }) => emailId))
    return store.undoMove(
      items.map(({ inboxLabelId, ...item }) => ({
        ...item,
        restoreFolderId: inboxLabelId ? 'INBOX' : findWayBack(item.accountId, item.restoreFolderId),
        inboxLabelId: isFromBin ? undefined : inboxLabelId,
      })),
      movedToFolderId,
      source,
    )
  }

  /**
   * Lists what an undo moves back, with the folder of each message. Gmail's inbox also shows the messages that its
   * conversations have elsewhere, such as the user's own replies. And mail in Gmail's Sent, Starred and Important can
   * lie in the inbox, under a label or in the archive as well.
   */
  const listItemsToReturn = (ids: readonly string[]): readonly RemovalUndoItem[] => {
    const listedIds = new Set(store.emails.map(({ id }) => id))
    const rows = [store.emails, ...store.threadMessagesCache.values(), store.selectedRowsOutside].flat()
    return store.buildRemovalUndoItems(ids, { includeDrafts: true }).map(item => {
      const { emailId, accountId, restoreFolderId = '' } = item
      if (providerKindFromAccountId(accountId) !== 'gmail') return item
      const row = rows.find(({ id }) => id === emailId)
      const folderIds = row ? listFolderIds(row) : []
      const returned = { ...item, inboxLabelId: findInboxLabel(folderIds, restoreFolderId) }
      const liesThere = listedIds.has(emailId) && !keepsGmailLabelOnMove(restoreFolderId)
      const place = !liesThere && folderIds.length > 0 && findGmailPlace(folderIds, restoreFolderId)
      return place ? { ...returned, restoreFolderId: place } : returned
    })
  }

  const moveSelected = async ({ id, accountId }: EmailRow, targetFolderId: string, source: ActionSource) => {
    const undoItems = listItemsToReturn([id])
    const isMoved = await actions.runRemoval([id], () => store.moveSelected(targetFolderId, source))
    if (!isMoved || !undoItems[0]?.restoreFolderId) return
    const undo = () => undoMove(undoItems, targetFolderId, source)
    showMoveToast({ count: 1, targetFolderId, ownerAccountId: accountId, undo })
  }

  const moveMany = async ({ ids, targetFolderId }: BulkMove, source: ActionSource) => {
    const undoItems = listItemsToReturn(ids)
    // Not the account of the open message: among all accounts, a row's menu also moves what is not open.
    const ownerAccountId = undoItems[0]?.accountId
    return actions.runRemoval(ids, async () => {
      const receipt = await store.bulkMove(ids, targetFolderId, source)
      if (!receipt) return false
      const failedIds = new Set(receipt.failedIds)
      const movedItems = undoItems.filter(({ emailId }) => !failedIds.has(emailId))
      const undo = () => undoMove(movedItems, targetFolderId, source)
      showMoveToast({ count: movedItems.length, targetFolderId, ownerAccountId, undo })
      return receipt
    })
  }

  const archiveDropped = ({ accountId, emailIds, thread }: MailDragPayload): Promise<boolean> => {
    const source = 'drag'
    if (!thread)
      return actions.runRemoval(emailIds, () => store.bulkArchive(emailIds, source), {
        kind: 'archive',
        scope: 'message',
      })
    const listed = { ...thread, accountId }
    return actions.runRemoval(
      actions.threadIdsWithoutOpenDraft(thread.threadId, emailIds),
      () => store.threadArchive({ ...listed, source }),
      { kind: 'archive', scope: 'thread', thread: listed },
    )
  }

  const moveDropped = (drag: MailDragPayload, targetFolderId: string): Promise<boolean> => {
    const { accountId, emailIds: ids, thread } = drag
    if (targetFolderId === GMAIL_SYNTHETIC_ARCHIVE_ID) return archiveDropped(drag)
    return thread
      ? moveListedThread({ ...thread, accountId, targetFolderId, source: 'drag' }, ids)
      : moveMany({ ids, targetFolderId }, 'drag')
  }

  return {
    async onPrimaryMove(targetFolderId: string, source: ActionSource = 'toolbar'): Promise<void> {
      if (actions.selectionIsGroupPost.value || !targetFolderId) return
      const target = actions.resolveTarget('move')
      if (target.kind === 'thread') {
        const { threadId, accountId } = target.thread
        const sourceFolderId = actions.moveCurrentFolderId.value ?? ''
        await moveListedThread(
          { threadId, accountId, sourceFolderId, targetFolderId, source },
          target.memberIds,
        )
      } else if (target.kind === 'message') await moveSelected(target.email, targetFolderId, source)
      else if (target.kind !== 'none') list.value?.bulkMove(targetFolderId)
    },

    async onBulkMove(move: BulkMove, source: ActionSource = 'toolbar'): Promise<void> {
      await moveMany(move, source)
    },

    /** Moves a conversation from the menu of its row. The open message stays open. */
    async onThreadMove(move: ThreadMove): Promise<void> {
      await moveThread(move, 1)
    },

    async onSidebarEmailDrop({
      drag,
      targetFolderId,
    }: TargetFolder & Readonly<{ drag: MailDragPayload }>): Promise<void> {
      const isMoved = await moveDropped(drag, targetFolderId)
      const scope = scopeOfDrag(drag)
      if (isMoved && scope === 'bulk') list.value?.clearSelection()
      track(isMoved ? 'mail_drag_move_succeeded' : 'mail_drag_move_failed', {
        count: drag.emailIds.length,
        scope,
      })
    },
  }
}

/**
 * The folder to move mail back to. Gmail's starred or important mail lies in another folder. Where that is not known,
 * the inbox keeps it in sight.
 */
const findWayBack = (accountId: string, viewedFolderId = ''): string =>
  providerKindFromAccountId(accountId) === 'gmail' && isGmailMarkLabel(viewedFolderId)
    ? 'INBOX'
    : viewedFolderId

/** The label that a message in the inbox gets back: preferably the viewed one, as a move can set only one. */
const findInboxLabel = (folderIds: readonly string[], viewedFolderId: string): string | undefined =>
  folderIds.includes('INBOX')
    ? [viewedFolderId, ...folderIds].find(id => isGmailUserLabel(id) && folderIds.includes(id))
    : undefined

/**
 * The Gmail folder to move a message back to. Moving a conversation takes its messages along from wherever they lie.
 * Undefined for a draft: it stays where it is.
 */
const findGmailPlace = (folderIds: readonly string[], viewedFolderId: string): string | undefined => {
  const place = [viewedFolderId, 'INBOX', 'TRASH', 'SPAM', ...folderIds].find(
    id => folderIds.includes(id) && (['INBOX', 'TRASH', 'SPAM'].includes(id) || isGmailUserLabel(id)),
  )
  // After an undo the labels are unknown until the next sync. The inbox keeps the message in sight.
  if (folderIds.length === 0) return 'INBOX'
  // Nothing can be moved into Sent. A move into the archive removes the labels, and what was sent stays in Sent.
  const isElsewhere = folderIds.some(id => id === 'SENT' || id === GMAIL_SYNTHETIC_ARCHIVE_ID)
  return place ?? (isElsewhere ? GMAIL_SYNTHETIC_ARCHIVE_ID : undefined)
}
