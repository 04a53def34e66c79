// Calls the mail API for one change, with the operation of its kind.

import type {
  MoveMapping,
  SingleActionResult,
  ThreadActionParams,
} from '#main/mail-api/actions/single-actions.ts'
import { writeTimingOf } from '#main/mail-api/actions/write-timing.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isVedovudIntentMessageId } from '#shared/mail/message-ids.ts'
import { filledText, finiteNumber } from '#shared/read-fields.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { OP_KINDS } from '#shared/types/op-kinds.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import { composeDataOf, parsePayload } from '../op-payload.ts'
import { dispatchDraftDeletion, dispatchDraftSave, dispatchSend } from '../sending/dispatch-messages.ts'
import { returnLateAnswers } from './caught-answers.ts'
import { classifyError, classifySendError } from './classify-error.ts'
import { dispatchBatch } from './dispatch-batch.ts'
import {
  type Dispatch,
  type DispatchContext,
  holdCommit,
  messageTargetOf,
  NOT_STARTED,
  noteAccountRetryPressure,
  UNREADABLE_PAYLOAD,
} from './dispatch-context.ts'
import {
  type DispatchResult,
  type MovedEmail,
  type OkResult,
  rejection,
  resultOfRow,
} from './dispatch-result.ts'
import { changeSeenMembers, keepUnseenUnread, listSeenMembers, UNSEEN_AFTER_MS } from './unseen-mail.ts'

export const dispatchAndHold = async (context: DispatchContext, op: QueuedOp): Promise<DispatchResult> => {
  // Holding waits for an "ok". A "gone" from a direct call holds nothing, whereas the kinds that
  // go through dispatchBatch have it turned into "ok" there.
  const result = await dispatchOne(context, op)
  if (result.kind === 'ok') holdCommit(context, op)
  return result
}

const dispatchOne = async (context: DispatchContext, op: QueuedOp): Promise<DispatchResult> => {
  const { api } = context
  // Both checks return before anything is sent: a missing API is tried again later, an unreadable
  // payload is given up as invalid.
  if (!api) return NOT_STARTED
  const payload = parsePayload(op)
  if (!payload) return UNREADABLE_PAYLOAD
  const target = messageTargetOf(context, op, payload)
  try {
    // The await has to stay: without it a rejected promise would leave the function past the catch
    // below, and the failure would never be classified.
    return await callApi({ ...context, api, op, payload, target })
  } catch (error) {
    // A send gets the stricter verdict, because repeating it could deliver the message twice.
    const result = op.opType === 'send' ? classifySendError(error, op.accountId) : classifyError(error)
    noteAccountRetryPressure(context, op.accountId, result)
    return result
  }
}

const callApi = async (dispatch: Dispatch): Promise<DispatchResult> => {
  const { api, op, payload, target } = dispatch
  switch (op.opType) {
    case 'mark-read':
    case 'star':
    case 'archive':
    case 'delete-soft':
    case 'move':
      // These kinds share the batch path as a batch of one. dispatchBatch catches the failures of
      // that call and notes the pressure on the account itself; they come back as a result, not as
      // an exception, so dispatchOne does not note them again.
      return resultOfRow(await dispatchBatch(dispatch, [op]), op.id)
    case 'mark-spam':
      return messageChanged(await api.moveToJunk(target))
    case 'not-spam':
      return messageChanged(await api.moveToInbox(target))
    case 'report-phishing':
      return reportPhishing(dispatch)
    case 'delete-permanent': {
      const folderWellKnownName = filledText(payload.apply.folderWellKnownName)
      return messageChanged(await api.deleteEmail({ ...target, folderWellKnownName }))
    }
    case 'mark-folder-read':
      return markFolderRead(dispatch)
    case 'thread-move': {
      // Checked before any request, so a change without a target is refused and no message of the
      // conversation has moved yet.
      const folderId = filledText(payload.apply.targetFolderId)
      if (!folderId) return missingField(op, 'targetFolderId')
      return changeThreadWithCopies(dispatch, thread => api.threadMove({ ...thread, folderId }))
    }
    case 'thread-archive':
      // The method is handed over without its object, so it must work without "this". threadMove
      // is wrapped because it needs the folder as well.
      return changeThreadWithCopies(dispatch, api.threadArchive)
    case 'thread-trash':
      return changeThreadWithCopies(dispatch, api.threadTrash)
    case 'draft-upsert':
      return submitMessage(dispatch, dispatchDraftSave)
    case 'send':
      return submitMessage(dispatch, dispatchSend)
    case 'delete-server-draft':
      return dispatchDraftDeletion(dispatch)
  }
}

const reportPhishing = async ({ api, cache, target }: Dispatch): Promise<OkResult> => {
  const { destination, emailId, mappings } = await api.reportPhishing(target)
  // The new place reported by the server wins. Only when the mappings name none is the folder
  // looked up in the cache by the destination, "junk" becoming the key "spam" and anything else
  // "trash".
  const result = messageChanged(mappings)
  if (result.movedEmail) return result
  const folderId = cache?.resolveWellKnownFolderId(
    target.accountId,
    destination === 'junk' ? 'spam' : 'trash',
  )
  // Without a known folder the report still counts as done, just without a new place. The id may
  // be missing too, and null is turned into undefined for that.
  return folderId ? { ...result, movedEmail: { id: emailId ?? undefined, folderId, didMove: true } } : result
}

const markFolderRead = async (dispatch: Dispatch): Promise<DispatchResult> => {
  const { api, clock, op, payload } = dispatch
  const { apply } = payload
  const folderId = filledText(apply.folderId)
  if (!folderId) return missingField(op, 'folderId')
  const clickedAt = finiteNumber(apply.clickedAt)
  // Has to run before the folder is marked, and the function it returns after that. Swapping the
  // two would look for unread mail when everything is already read.
  const markUnseenAgain = await keepUnseenUnread(dispatch, folderId)
  const folder = { accountId: op.accountId, folderId }
  // Right after the click no later mail can have come, but a slow clock of this device would take the newest mail for
  // later.
  const isLate = clickedAt !== undefined && clock.now() - clickedAt >= UNSEEN_AFTER_MS
  // The click time is passed on once at least UNSEEN_AFTER_MS have gone by since the click. Before
  // that, or when the payload has no click time, the call names the folder alone.
  const result = messageChanged(await api.markFolderAllRead(isLate ? { ...folder, clickedAt } : folder))
  // Whatever the second step returns takes the place of the success, so the change counts as done
  // only when that step has nothing to report.
  return (await markUnseenAgain()) ?? result
}

type ChangeThread = (thread: ThreadActionParams) => Promise<SingleActionResult>

const changeThread = async (dispatch: Dispatch, change: ChangeThread): Promise<DispatchResult> => {
  const { op, payload, target } = dispatch
  const { apply, sourceFolder } = payload
  const { copyNotes } = target
  const { accountId } = op
  const threadId = filledText(apply.threadId)
  if (!threadId) return missingField(op, 'threadId')
  // A result here means that the change has been dealt with, or has failed, member by member, so
  // the call for the whole conversation must not follow.
  const changedApart = await changeSeenMembers(dispatch, threadId)
  if (changedApart) return changedApart
  // Members are listed only for an IMAP account with a known source folder. Otherwise both values
  // stay undefined, and the call names the conversation without its members.
  const { memberIds, sparedIds } =
    isImapAccountId(accountId) && sourceFolder ? await listSeenMembers(dispatch, threadId, sourceFolder) : {}
  // Every member was spared, so nothing is left to change. Calling with an empty member list is
  // avoided, and the change is reported as done.
  if (sparedIds && memberIds?.length === 0) return { kind: 'ok', sparedIds }
  const platform = filledText(apply.platform)
  const moves = await change({
    accountId,
    threadId,
    platform,
    memberIds,
    sourceFolderId: sourceFolder,
    copyNotes,
  })
  // The backend has moved the named members, and tells no new ids.
  const moved =
    moves.length > 0
      ? moves.map(move => [move.sourceId, movedEmailOf(move)] as const)
      : (memberIds ?? []).map(id => [id, { folderId: '', didMove: true }] as const)
  // The list from listSeenMembers is used even when it is empty. Where there is none, late answers
  // are dealt with now, after the conversation has been changed.
  const spared = sparedIds ?? (await returnLateAnswers(dispatch, threadId))
  // With members a and b and no mappings from the server, movedThreadEmails holds both ids, each
  // with an empty folderId and didMove true. Empty lists are left out of the result.
  return {
    kind: 'ok',
    timing: writeTimingOf(moves),
    ...(spared.length > 0 && { sparedIds: spared }),
    ...(moved.length > 0 && { movedThreadEmails: Object.fromEntries(moved) }),
  }
}

/**
 * Changes a conversation, and its sent messages by themselves. A message that was sent from here has no id on its IMAP
 * server until the copy there is listed, so a change of its conversation cannot name it.
 */
const changeThreadWithCopies = async (dispatch: Dispatch, change: ChangeThread): Promise<DispatchResult> => {
  const { cache, op, payload } = dispatch
  const { apply, sourceFolder } = payload
  // The kind of change for a single message that corresponds to this change of a conversation.
  // Without one the copies cannot be changed by themselves, and the conversation takes the usual
  // way.
  const opType = OP_KINDS[op.opType].ofMessage
  const threadId = filledText(apply.threadId)
  const isInFolder = isImapAccountId(op.accountId) && threadId && sourceFolder
  const members = isInFolder
    ? await cache?.listThreadMembersInFolder(op.accountId, threadId, sourceFolder)
    : undefined
  const copies = members?.filter(isVedovudIntentMessageId) ?? []
  if (!opType || copies.length === 0) return changeThread(dispatch, change)
  // True when the folder holds nothing of the conversation but such copies. Then no call for the
  // conversation follows, and a failed copy has no other message to make up for it.
  const isWhole = copies.length === members?.length
  const movedCopies: Record<string, MovedEmail> = {}
  for (const id of copies) {
    // The message id also serves as the id of the change, so that the answer can be looked up by
    // it. The copies go one after the other, and a retry or a refused login stops the loop.
    const result = resultOfRow(await dispatchBatch(dispatch, [{ ...op, id, emailId: id, opType }]), id)
    // A copy whose new place is not told still counts as moved, with an empty folderId.
    if (result.kind === 'ok') movedCopies[id] = result.movedEmail ?? { folderId: '', didMove: true }
    // The server may have no copy, and that keeps no other message from leaving.
    else if (isWhole || result.kind === 'retry' || result.kind === 'auth') return result
  }
  const result = isWhole ? ({ kind: 'ok' } as const) : await changeThread(dispatch, change)
  if (result.kind !== 'ok') return result
  // The copies are spread last, so their own result wins if the change of the conversation names
  // the same id.
  return { ...result, movedThreadEmails: { ...result.movedThreadEmails, ...movedCopies } }
}

const submitMessage = async (
  dispatch: Dispatch,
  submit: (dispatch: Dispatch, data: ComposeEmailData) => Promise<DispatchResult>,
): Promise<DispatchResult> => {
  // A payload without readable compose data is refused here, before anything is submitted.
  const data = composeDataOf(dispatch.op)
  return data ? submit(dispatch, data) : missingField(dispatch.op, 'composeData')
}

/**
 * Takes the first mapping, as one message was changed. An empty list is still a success, without a
 * new place.
 */
const messageChanged = (moves: SingleActionResult): OkResult => ({
  kind: 'ok',
  movedEmail: moves[0] && movedEmailOf(moves[0]),
  timing: writeTimingOf(moves),
})

const movedEmailOf = ({ destinationId, destinationFolder, didMove }: MoveMapping): MovedEmail => ({
  id: destinationId,
  folderId: destinationFolder,
  didMove,
})

/**
 * A plain rejection, for example "thread-move missing targetFolderId", because trying again would
 * meet the same payload.
 */
const missingField = ({ opType }: QueuedOp, field: string): DispatchResult =>
  rejection(`${opType} missing ${field}`)
