// Writes into the cache what a server has confirmed. Until then the change has only covered the cached mail.

import { threadActionSourceFolderId } from '#main/mail-api/actions/single-actions.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'
import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import { filledText } from '#shared/read-fields.ts'
import type { LogFacts } from '#shared/types/log.ts'
import { UNREAD_DEBT_OP_TYPES } from '#shared/types/op-kinds.ts'
import { _anyGroupOwnedIds, _threadHasGroupMember } from '../actions/guards.ts'
import type { DispatchResult, MovedEmail, OkResult } from '../dispatch/dispatch-result.ts'
import { FOLDER_OP_TYPES, REMOVAL_OP_TYPES, THREAD_OP_TYPES } from '../op-families.ts'
import { _settleRetiredRemoval } from '../undo/removal-ledger.ts'
import { type CacheWriter, leasedCache } from './cache-writer.ts'
import {
  _resolveCommitTargetFolder,
  _resolvePhysicalTargetFolder,
  isGmailArchive,
  isGmailLabelRemoved,
  isSharedGmailLabel,
  keepsGmailLabels,
  resolvePhysicalSourceFolder,
} from './commit-targets.ts'

/** One write into the cache with the server's answer, which is no longer known at a replay. */
type Commit = CacheWriter & Omit<OkResult, 'kind'> & Readonly<{ isReplay: boolean }>

/**
 * Writes a change for the first time, and books what it changes in the unread counts. Fails with the error of its
 * write.
 */
export const _commitWithUnreadDebt = async (writer: CacheWriter, result: DispatchResult): Promise<void> => {
  const { context, op } = writer
  const commit: Commit = { ...writer, ...(result.kind === 'ok' && result), isReplay: false }
  let hasLanded = false
  try {
    await _commitTracked(commit, hasChanged => {
      hasLanded = hasChanged
    })
    hasLanded = true
  } finally {
    const at = context.clock.now()
    if (REMOVAL_OP_TYPES.has(op.opType)) {
      if (hasLanded) context.undo.commitsDone.set(op.id, { at })
      else context.undo.commitsFailed.set(op.id, { result, at })
    }
  }
}

/**
 * Writes the change once more before its row is deleted: a late answer from before the change may have overwritten the
 * first commit.
 */
export const replayCommit = (writer: CacheWriter): Promise<void> => {
  const replay = () => _commitOpSuccess({ ...writer, isReplay: true })
  return writer.cache.unreadCorrections?.fenceRawWrite(replay) ?? replay()
}

const _commitTracked = (commit: Commit, onCommitted: (hasChanged: boolean) => void): Promise<void> => {
  const { cache, op, movedEmail, movedThreadEmails = {}, timing } = commit
  const hooks = cache.unreadCorrections
  if (!hooks || !UNREAD_DEBT_OP_TYPES.has(op.opType)) return _commitOpSuccess(commit)
  return hooks.trackCommit({
    opId: op.id,
    target: { accountId: op.accountId, emailIds: op.emailId ? [op.emailId] : [], threadId: threadOf(commit) },
    afterExtraIds: [movedEmail, ...Object.values(movedThreadEmails)].flatMap(moved => moved?.id || []),
    timing,
    commit: () => _commitOpSuccess(commit),
    onCommitted: ({ rawChanged, booked }) => onCommitted(rawChanged || booked > 0),
  })
}

const _commitOpSuccess = async (commit: Commit): Promise<void> => {
  if (_undoneDuringCommit(commit, 'undone')) return
  const { opType, emailId, accountId } = commit.op
  if (THREAD_OP_TYPES.has(opType)) return commitThreadMove(commit)
  if (!emailId) return
  if (opType === 'mark-read' || opType === 'star') return commitMark(commit, emailId)
  if (opType === 'delete-permanent') return leasedCache(commit).hardDeleteEmail(emailId, accountId)
  if (opType === 'delete-server-draft') return leasedCache(commit).removeDraft(emailId, accountId)
  if (FOLDER_OP_TYPES.has(opType)) return commitMessageMove(commit, emailId)
}

const commitMark = async (commit: Commit, emailId: string): Promise<void> => {
  const { op, payload, movedEmail } = commit
  const { opType, accountId } = op
  const { isRead, isStarred } = payload.apply
  // The message has another id when its IMAP folder was renamed or renumbered.
  const presentId = movedEmail?.id
  if (movedEmail && presentId)
    await leasedCache(commit).relocateEmailToFolder(emailId, accountId, movedEmail.folderId, presentId)
  const cache = leasedCache(commit)
  if (opType === 'star') await cache.applyLocalStarUpdate(presentId ?? emailId, accountId, isStarred === true)
  else await cache.applyLocalReadUpdate(presentId ?? emailId, accountId, isRead === true)
}

const commitMessageMove = async (commit: Commit, emailId: string): Promise<void> => {
  const { context, cache, op, payload, movedEmail } = commit
  const groupPosts = await _anyGroupOwnedIds(context, op.accountId, [emailId])
  if (groupPosts.length > 0) return context.log.info('Group row commit skipped', subjectOf(commit))
  await forgetSupersededMoves(commit, [emailId])
  if (_undoneDuringCommit(commit) || !payload.sourceFolder) return
  if (isImapAccountId(op.accountId)) return followImapMove(commit, emailId, movedEmail)
  await fileMessage(commit, emailId, resolvePhysicalSourceFolder(cache, op, payload.sourceFolder))
  refreshLabels(commit)
}

const fileMessage = async (commit: Commit, emailId: string, source: string): Promise<void> => {
  const { cache, op, payload, movedEmail } = commit
  const answeredTarget = op.opType === 'report-phishing' ? movedEmail?.folderId : undefined
  const target = answeredTarget ?? _resolveCommitTargetFolder(cache, op, payload)
  if (isGmailArchive(op)) return leasedCache(commit).archiveGmailEmail(emailId, op.accountId)
  if (!target) return leasedCache(commit).removeEmailFromFolder(emailId, op.accountId, source)
  const labels = isSharedGmailLabel(op.accountId, target) ? await labelsOf(commit, emailId) : []
  if (!labels.includes(target)) {
    if (keepsGmailLabels(op, target)) return leasedCache(commit).returnGmailEmail(emailId, op.accountId)
    return leasedCache(commit).relocateEmailToFolder(emailId, op.accountId, target)
  }
  // A sync was faster. It has also brought the labels that stay, and the change feed would not bring them again.
  if (commit.isReplay && target === 'INBOX') return
  for (const label of labels)
    if (isGmailLabelRemoved(label, op, source, target))
      await leasedCache(commit).removeEmailFromFolder(emailId, op.accountId, label)
}

/**
 * Refreshes all lists of the account, because an earlier move may have hidden the mail until now, also under labels
 * that a sync has brought.
 */
const refreshLabels = (commit: Commit): void => {
  const { cache, op, payload, isReplay } = commit
  const target = _resolveCommitTargetFolder(cache, op, payload)
  if (!isReplay && target && isSharedGmailLabel(op.accountId, target))
    leasedCache(commit).emitFolderRefresh(op.accountId, null)
}

const labelsOf = async ({ cache, op: { accountId } }: Commit, emailId: string): Promise<readonly string[]> =>
  (await cache.listFolderIdsForEmails(accountId, [emailId])).get(emailId) ?? []

/**
 * Files an IMAP message under its new id, since the id names the folder. When the new one is unknown, the next sync
 * brings the message.
 */
const followImapMove = async (commit: Commit, emailId: string, moved?: MovedEmail): Promise<void> => {
  const { cache, op, payload, isReplay } = commit
  const target = _resolvePhysicalTargetFolder(cache, op, payload)
  const hasStayed = moved ? !moved.didMove : target === payload.sourceFolder
  if (isReplay || hasStayed) return
  if (moved?.id)
    await leasedCache(commit).relocateEmailToFolder(emailId, op.accountId, moved.folderId, moved.id)
  // A draft that only this device has is kept: no sync would bring it.
  else if (op.opType === 'move' && target && isClientTempEmailId(emailId))
    await leasedCache(commit).relocateEmailToFolder(emailId, op.accountId, target)
  else await leasedCache(commit).hardDeleteEmail(emailId, op.accountId)
}

const commitThreadMove = async (commit: Commit): Promise<void> => {
  const { context, cache, op, payload, isReplay, sparedIds = [] } = commit
  const { accountId } = op
  const threadId = threadOf(commit)
  const source = payload.sourceFolder && resolvePhysicalSourceFolder(cache, op, payload.sourceFolder)
  if (await _threadHasGroupMember(context, accountId, threadId))
    return context.log.info('Group thread commit skipped', subjectOf(commit))
  if (!threadId || !source) return
  const present = await cache.listThreadMembersInFolder(accountId, threadId, source)
  const members = present.filter(emailId => !sparedIds.includes(emailId))
  await forgetSupersededMoves(commit, members)
  if (_undoneDuringCommit(commit)) return

  if (isImapAccountId(accountId)) return followImapThreadMove(commit, threadId, source)
  if (isReplay) return replayThreadMove(commit, members, source)
  context.committedThreadMembers.set(op.id, new Set(members))
  if (isGmailArchive(op)) {
    for (const emailId of members) await leasedCache(commit).archiveGmailEmail(emailId, accountId)
    return
  }
  const target = _resolveCommitTargetFolder(cache, op, payload)
  if (sparedIds.length > 0) {
    for (const emailId of members) await fileMessage(commit, emailId, source)
    return refreshLabels(commit)
  }
  if (!target) return leasedCache(commit).removeThreadFromFolder(threadId, accountId, source)
  const isKnownThere =
    isSharedGmailLabel(accountId, target) &&
    (await cache.listThreadMembersInFolder(accountId, threadId, target, 1)).length > 0
  if (!isKnownThere) return relocateThread(commit, threadId, target)
  for (const emailId of members) await fileMessage(commit, emailId, source)
  refreshLabels(commit)
}

/** Leaves out replies that have arrived since the move, because the server has not moved them. */
const replayThreadMove = async (
  commit: Commit,
  members: readonly string[],
  source: string,
): Promise<void> => {
  const movedMembers = commit.context.committedThreadMembers.get(commit.op.id)
  for (const emailId of members) if (movedMembers?.has(emailId)) await fileMessage(commit, emailId, source)
}

const followImapThreadMove = async (commit: Commit, threadId: string, source: string): Promise<void> => {
  const { cache, op, payload, movedThreadEmails } = commit
  if (!movedThreadEmails) return
  const target =
    Object.values(movedThreadEmails)[0]?.folderId || _resolvePhysicalTargetFolder(cache, op, payload)
  if (target === source) return
  if (target) await relocateThread(commit, threadId, target)
  else await leasedCache(commit).removeThreadFromFolder(threadId, op.accountId, source)
}

const relocateThread = (commit: Commit, threadId: string, target: string): Promise<void> => {
  const { op, payload, movedThreadEmails } = commit
  const scope = threadActionSourceFolderId(
    op.accountId,
    filledText(payload.apply.platform),
    payload.sourceFolder,
  )
  return leasedCache(commit).relocateThreadToFolder(threadId, op.accountId, target, scope, movedThreadEmails)
}

/**
 * Deletes the rows of earlier moves of the same mail. They would go on hiding it in the folder to which it has
 * returned, and be replayed.
 */
const forgetSupersededMoves = async (commit: Commit, emailIds: readonly string[]): Promise<void> => {
  const { context, cache, op, payload, isReplay, lease } = commit
  const { run, committedThreadMembers } = context
  if (isReplay || !run || !lease()) return
  const target = isGmailArchive(op)
    ? GMAIL_SYNTHETIC_ARCHIVE_ID
    : _resolvePhysicalTargetFolder(cache, op, payload)
  for (const opId of await run.opQueueStorage.removeSupersededMoves(op.id, emailIds, target))
    committedThreadMembers.delete(opId)
  for (const [opId, members] of committedThreadMembers) {
    const movedAgain = emailIds.filter(emailId => members.delete(emailId))
    if (movedAgain.length === 0 || members.size > 0) continue
    committedThreadMembers.delete(opId)
    await run.opQueueStorage.remove(opId)
  }
}

/** Must be asked again after each `await`: an undo that lands meanwhile wins. */
const _undoneDuringCommit = (commit: Commit, reason = 'undone_during_commit'): boolean => {
  const { context, cache, op } = commit
  const { retireMarkers, retiredResults } = context.undo
  if (!retireMarkers.delete(op.id)) return false
  context.log.info('Success commit skipped', { reason, ...subjectOf(commit) })
  const result = retiredResults.get(op.id)
  retiredResults.delete(op.id)
  if (result) _settleRetiredRemoval(cache.unreadCorrections, op.id, result)
  return true
}

const threadOf = ({ op, payload }: Commit): string | null =>
  (THREAD_OP_TYPES.has(op.opType) && filledText(payload.apply.threadId)) || null

const subjectOf = ({ op }: Commit): LogFacts => ({ opId: op.id, opType: op.opType, accountId: op.accountId })
