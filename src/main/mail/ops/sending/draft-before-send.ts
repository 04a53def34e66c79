// Gives the server's draft exactly what is to be sent, which is the first half of a send. The server then sends that
// draft, and neither the send nor a repetition of it uploads the files again.

import { VURaziError } from '#main/foundation/http/errors.ts'
import type { DraftSaveResult } from '#main/mail-api/sending/drafts.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { classifyError } from '../dispatch/classify-error.ts'
import type { Dispatch } from '../dispatch/dispatch-context.ts'
import type { DispatchResult } from '../dispatch/dispatch-result.ts'
import { tryOrWarn } from '../queue-log.ts'
import { noteFileIds, updateFileIds } from './present-ids.ts'
import { saveWithPresentFiles } from './renamed-files.ts'

type UpsertStep =
  Readonly<{ kind: 'ready'; data: ComposeEmailData }> | Readonly<{ kind: 'abort'; result: DispatchResult }>

const SEND_REVISION_REUSE_ATTEMPTS = 3

/** Saves the draft. A failed save does not stop the send, because the message then leaves in full. */
export const _runSendUpsertStep = async (dispatch: Dispatch, data: ComposeEmailData): Promise<UpsertStep> => {
  const { run, api, op, log, clock } = dispatch
  // Without a draft the save would make one, which stays behind when the send fails.
  if (!data.draftId || !(await needsUpsert(dispatch, data))) return { kind: 'ready', data }
  const startedAt = clock.now()
  const timing = () => ({ durationMs: clock.now() - startedAt, opId: op.id })
  let saved: DraftSaveResult
  try {
    saved = await saveWithPresentFiles(run, data, present => api.upsertDraft({ ...present, autoSave: false }))
  } catch (error) {
    const result = classifyError(error)
    const isOffline = error instanceof VURaziError && error.errorCode === 'NetworkOffline'
    if (isOffline || result.kind === 'auth') return { kind: 'abort', result }
    log.warn('Send dispatch step:upsert failed', { draftId: data.draftId, ...timing(), reason: error })
    return { kind: 'ready', data }
  }
  const { draftRevision } = saved
  const draftId = saved.draftId || data.draftId
  const revision = draftRevision?.slice(0, 8) ?? 'none'
  log.info('Send dispatch step:upsert', { draftId, revision, ...timing() })
  const rekeyed = await followNewEmailId(dispatch, data, saved.emailId, draftId)
  noteFileIds(run.fileIds, data, saved.attachments)
  const next = { ...updateFileIds(run.fileIds, run.emailIdAliases, rekeyed), draftId, draftRevision }
  await stampOnOp(dispatch, next)
  return { kind: 'ready', data: next }
}

const needsUpsert = async ({ run, op, log }: Dispatch, data: ComposeEmailData): Promise<boolean> => {
  if (data.draftRevision) {
    const isReused = op.attemptCount < SEND_REVISION_REUSE_ATTEMPTS
    const verdict = isReused
      ? 'skipped reason:revision_cached'
      : 'refreshing reason:revision_attempts_exhausted'
    log.info(`Send dispatch step:upsert ${verdict}`, {
      draftId: data.draftId,
      attempt: op.attemptCount,
      opId: op.id,
    })
    if (isReused) return false
  }
  if (isImapAccountId(op.accountId)) return false
  const askGate = async () => run.isSendByDraftRevisionEnabled?.()
  return (
    (await tryOrWarn(error => log.warn('isSendByDraftRevisionEnabled threw', { msg: error }), askGate)) ===
    true
  )
}

/** Gives the cached draft its new id, because Gmail gives a draft another message id at each save. */
const followNewEmailId = async (
  { run, cache, op, lease, log }: Dispatch,
  data: ComposeEmailData,
  newId: string,
  draftId: string,
): Promise<ComposeEmailData> => {
  const oldId = op.emailId
  if (!cache || !oldId || !newId || newId === oldId) return data
  const ids = { old: oldId, new: newId }
  if (!lease()) {
    log.info('Send dispatch step:upsert rekey skipped reason:account_lease_expired', { ...ids, opId: op.id })
    return data
  }
  run.emailIdAliases.record(oldId, newId)
  try {
    await cache.rekeyDraftRowForSend(oldId, newId, op.accountId, draftId)
  } catch (error) {
    log.warn('Send dispatch step:upsert rekey failed', { ...ids, reason: error })
    return data
  }
  // The worker passes the same record on with the result, and the handling of a failure needs the draft's new id.
  Object.assign(op, { emailId: newId })
  log.info('Send dispatch step:upsert row rekeyed', { newEmailId: newId, opId: op.id })
  return { ...data, emailId: newId, ...(data.originalMessageId === oldId && { originalMessageId: newId }) }
}

/** Stores the ids for the next attempt, which may come after a restart. A missing revision deletes the stored one. */
const stampOnOp = async ({ run, op, log }: Dispatch, data: ComposeEmailData): Promise<void> => {
  const { emailId, originalMessageId, draftId, draftRevision, attachments } = data
  await tryOrWarn(
    error => log.warn('stampSendRevision failed', { opId: op.id, reason: error }),
    () =>
      run.opQueueStorage.stampSendRevision(op.id, {
        ...(emailId && { emailId }),
        ...(originalMessageId && { originalMessageId }),
        draftId,
        draftRevision: draftRevision ?? null,
        ...(attachments && { attachments }),
      }),
  )
}
