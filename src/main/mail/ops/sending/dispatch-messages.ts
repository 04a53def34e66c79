// Brings a draft or a message to its server. Once the server has taken it the result is "ok", even if the cache cannot
// be written: another attempt would make a second draft, or deliver the message twice.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { readMissingFiles } from '#main/mail-api/sending/missing-files.ts'
import { findAttribute, replaceTags } from '#shared/mail/html-tags.ts'
import { IMAP_MESSAGE_REF_PREFIX, isClientTempEmailId } from '#shared/mail/message-ids.ts'
import { filledText } from '#shared/read-fields.ts'
import type { ComposeEmailData, SavedAttachment } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { isMaybeApplied, type QueuedOp } from '#shared/types/op-queue.ts'
import { assertLease } from '../../sync/write-guards.ts'
import type { OpsCacheBridge } from '../cache-bridge.ts'
import { classifyGroupReplyError, GROUP_REPLY_OUTCOME_UNKNOWN } from '../dispatch/classify-error.ts'
import { type Dispatch, noteAccountRetryPressure } from '../dispatch/dispatch-context.ts'
import { type DispatchResult, rejection } from '../dispatch/dispatch-result.ts'
import { tryOrWarn } from '../queue-log.ts'
import { _runSendUpsertStep } from './draft-before-send.ts'
import { findTextSinceDiscard, keepTextBeforeSave, keepTextBeforeSend } from './other-device-text.ts'
import { noteFileIds, updateFileIds } from './present-ids.ts'
import { saveWithPresentFiles } from './renamed-files.ts'
import { findSentElsewhere } from './sent-elsewhere.ts'
import { readDraftIdForSend, readServerDraftId } from './server-draft-id.ts'
import { uploadNotingLoss } from './unanswered-drafts.ts'

const OK: DispatchResult = { kind: 'ok' }

export const dispatchDraftSave = (dispatch: Dispatch, data: ComposeEmailData): Promise<DispatchResult> => {
  const { run, op } = dispatch
  const uploadInTurn = async (): Promise<DispatchResult> => {
    // While this save waited for its turn, a newer save, a send or a discard may have replaced it.
    if (!(await run.opQueueStorage.getById(op.id))) return OK
    const known = await resolveKnownIds(dispatch, data, readServerDraftId)
    await keepTextBeforeSave(dispatch, known)
    await uploadDraft(dispatch, known)
    return OK
  }
  return run.draftTurns.take(op.emailId ?? op.id, uploadInTurn, { isUpload: true })
}

export const dispatchSend = async (dispatch: Dispatch, stored: ComposeEmailData): Promise<DispatchResult> => {
  if (await hasArrivedAlready(dispatch)) return OK
  const known = await resolveKnownIds(dispatch, stored, readDraftIdForSend).catch(failUnsent)
  const sentElsewhere = await findSentElsewhere(dispatch, known).catch(failUnsent)
  if (sentElsewhere) {
    await writeOutcome(dispatch, 'completeSendSuccess', cache =>
      cache.completeSendSuccess(known, sentElsewhere),
    )
    return OK
  }
  await keepTextBeforeSend(dispatch, known).catch(failUnsent)
  const step = await _runSendUpsertStep(dispatch, known)
  if (step.kind === 'abort') return step.result
  const { data } = step
  if (data.deliveryMode === 'outlook_group_reply') return postGroupReply(dispatch, data)
  const result = await dispatch.api.sendEmail(data)
  await writeOutcome(dispatch, 'completeSendSuccess', cache => cache.completeSendSuccess(data, result))
  const missingFiles = readMissingFiles(result.failedAttachments)
  if (missingFiles.length > 0) return { kind: 'ok', missingFiles }
  // An IMAP server keeps the draft that another program has put there.
  const isOnImapServer = data.emailId?.startsWith(IMAP_MESSAGE_REF_PREFIX)
  if (data.replacedDraft || isOnImapServer)
    await queueDraftDeletion(dispatch, { ...data, ...data.replacedDraft })
  return OK
}

/** Marks a failure that happened before the send. The message has then not left, and can still be taken back. */
const failUnsent = (error: unknown): never => {
  if (!(error instanceof VURaziError)) throw error
  throw new VURaziError('NetworkOffline', error.message, { code: error.code, cause: error })
}

export const dispatchDraftDeletion = async (dispatch: Dispatch): Promise<DispatchResult> => {
  const { api, payload, target } = dispatch
  const { accountId, accountEmail, emailId } = target
  const named = { accountId, emailId, draftId: filledText(payload.apply.draftId) }
  const draftId = await findDraftId(dispatch, named, readServerDraftId)
  const newer = draftId && (await findTextSinceDiscard(dispatch, { accountId, emailId, draftId }))
  if (newer) return keepNewerDraft(dispatch, newer, draftId)
  if (draftId) await api.deleteDraft({ accountId, accountEmail, draftId })
  else if (!isClientTempEmailId(emailId))
    await api.deleteDraft({ accountId, accountEmail, messageId: emailId })
  return OK
}

const keepNewerDraft = async (
  dispatch: Dispatch,
  { id: presentId }: Pick<EmailRow, 'id'>,
  draftId: string,
): Promise<DispatchResult> => {
  const { run, op, log, target } = dispatch
  const { accountId, emailId } = target
  log.info('draft not deleted reason:written_elsewhere', { opId: op.id })
  // The row of the deletion would go on hiding the draft for minutes.
  await run.opQueueStorage.remove(op.id)
  run.emailIdAliases.record(emailId, presentId)
  await writeOutcome(dispatch, 'applyDraftUpsertResult', cache =>
    cache.applyDraftUpsertResult(emailId, presentId, accountId, draftId, undefined, false, true, []),
  )
  return { kind: 'ok', isDraftKept: true }
}

const resolveKnownIds = async (
  dispatch: Dispatch,
  data: ComposeEmailData,
  readDraftId: typeof readServerDraftId,
): Promise<ComposeEmailData> => ({
  ...updateFileIds(dispatch.run.fileIds, dispatch.run.emailIdAliases, data),
  draftId: await findDraftId(dispatch, data, readDraftId),
})

/**
 * Finds the server's id of a draft. An earlier attempt may have saved it, or an earlier save may have created it again.
 */
const findDraftId = async (
  { run, log }: Dispatch,
  { accountId, emailId, draftId }: Pick<ComposeEmailData, 'accountId' | 'emailId' | 'draftId'>,
  readDraftId: typeof readServerDraftId,
): Promise<string | null> =>
  draftId ? run.emailIdAliases.resolve(draftId) : readDraftId(run, log, emailId, accountId)

const uploadDraft = async (dispatch: Dispatch, data: ComposeEmailData): Promise<void> => {
  const { run, api, clock } = dispatch
  const saved = await uploadNotingLoss(run, clock, data, () =>
    saveWithPresentFiles(run, data, present => api.upsertDraft(present)),
  )
  const { emailId: oldId, accountId } = data
  if (!oldId) return
  const newId = saved.emailId || oldId
  run.emailIdAliases.record(oldId, newId)
  // Another device had deleted the draft, and the server has created it again.
  if (data.draftId && saved.draftId) run.emailIdAliases.record(data.draftId, saved.draftId)
  noteFileIds(run.fileIds, data, saved.attachments)
  await writeOutcome(dispatch, 'applyDraftUpsertResult', cache =>
    cache.applyDraftUpsertResult(
      oldId,
      newId,
      accountId,
      saved.draftId,
      saved.attachments,
      Boolean(data.forwardFromMessageId),
      Array.isArray(data.attachments),
      savedAttachmentsOf(data),
    ),
  )
}

/** Lists the files of a save. A file whose upload has not succeeded is not part of it. */
export const savedAttachmentsOf = ({ attachments }: ComposeEmailData): readonly SavedAttachment[] =>
  (attachments ?? [])
    .filter(({ status }) => status !== 'uploading' && status !== 'failed')
    .map(({ clientId, filename, size, contentId }) => ({
      clientId: clientId ?? null,
      filename,
      size,
      contentId: contentId ?? null,
    }))

/**
 * Whether the message has arrived with an earlier attempt. Its Sent copy may have come in after the answer to that was
 * lost.
 */
const hasArrivedAlready = async ({ cache, op, log }: Dispatch): Promise<boolean> => {
  const { emailId } = op
  if (!emailId || !isRepetition(op)) return false
  const isConfirmed = await tryOrWarn(
    error => log.warn('isSendConfirmed failed', { opId: op.id, reason: error }),
    () => cache?.isSendConfirmed(emailId),
  )
  if (isConfirmed) log.info('Send dispatch skipped reason:already_confirmed', { opId: op.id })
  return isConfirmed === true
}

const isRepetition = (op: QueuedOp): boolean =>
  op.attemptCount > 0 || op.lastError !== null || isMaybeApplied(op)

const postGroupReply = async (dispatch: Dispatch, data: ComposeEmailData): Promise<DispatchResult> => {
  if (!data.groupId || !data.threadId) return rejection('group reply missing groupId or threadId', 'invalid')
  try {
    if (!(await dispatch.api.outlookGroupReply(asPost(data))).sent) return GROUP_REPLY_OUTCOME_UNKNOWN
  } catch (error) {
    const result = classifyGroupReplyError(error)
    noteAccountRetryPressure(dispatch, data.accountId, result)
    return result
  }
  // A post names no draft, so its server would keep the one that was saved.
  if (data.draftId) await queueDraftDeletion(dispatch, data)
  await writeOutcome(dispatch, 'completeGroupReplySuccess', cache => cache.completeGroupReplySuccess(data))
  return OK
}

/**
 * Returns the message as a post: without the files that no post can hold, and without the pictures in its text that
 * would show as broken.
 */
const asPost = (data: ComposeEmailData): ComposeEmailData => ({
  ...data,
  body: replaceTags(data.body, tag =>
    tag.name === 'img' && /^cid:/i.test(findAttribute(tag, 'src')?.value ?? '') ? '' : undefined,
  ),
  attachments: data.attachments?.filter(({ isLeftOutOfPost }) => !isLeftOutOfPost),
})

/** Queues the deletion of a draft on the server. Never fails. */
const queueDraftDeletion = async (
  { run, lease, op, log }: Dispatch,
  { accountId, accountEmail, emailId, draftId }: ComposeEmailData,
): Promise<void> => {
  if (!emailId) return
  await tryOrWarn(
    error => log.warn('draft of a sent message not deleted', { opId: op.id, reason: error }),
    () => {
      assertLease(lease)
      return run.opQueueStorage.enqueue({
        accountId,
        accountEmail,
        emailId,
        opType: 'delete-server-draft',
        apply: { draftId: draftId ?? null },
        silentSuccess: true,
      })
    },
  )
}

/** Writes what the server has done into the cache. Never fails. */
const writeOutcome = async (
  { cache, lease, op, log }: Dispatch,
  name: keyof OpsCacheBridge,
  write: (cache: OpsCacheBridge) => Promise<void>,
): Promise<void> => {
  await tryOrWarn(
    error => log.warn(`${name} failed`, { opId: op.id, reason: error }),
    () => {
      assertLease(lease)
      return cache && write(cache)
    },
  )
}
