// Saves and discards drafts. The cache has the text at once; the server gets it when the worker comes to it.

import { randomUUID } from 'node:crypto'
import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { DraftSaveInput, EnqueueInput, EnqueueResult, QueuedOp } from '#shared/types/op-queue.ts'
import type { AccountLease } from '../../sync/cache/account-leases.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { _emitReductionMergedIfNeeded, _logEnqueueResult } from '../actions/action-log.ts'
import { _afterDiscard } from '../commit/discard.ts'
import { parsePayload } from '../op-payload.ts'
import type { OpsContext, OpsRun } from '../ops-context.ts'
import { _assertStarted, _wakeAccount, captureLease } from '../queue-access.ts'
import { callListener, tryOrWarn } from '../queue-log.ts'
import type { DraftTurn } from './draft-turns.ts'
import { updateMessageIds } from './present-ids.ts'

/** From now on the caller knows the draft by `emailId`. It is provisional while no server has seen the draft. */
export type QueuedDraft = Readonly<{ emailId: string; provisional: boolean }>

export const resolveEmailId = ({ run }: OpsContext, emailId: string): string =>
  run?.emailIdAliases.resolve(emailId) ?? emailId

/** Queues a save, in the turn that the caller holds, if any. Writes nothing when newer text has overtaken that turn. */
export const queueDraftUpsert = async (
  context: OpsContext,
  data: ComposeEmailData,
  held?: DraftTurn | null,
): Promise<QueuedDraft> => {
  const run = _assertStarted(context)
  const lease = captureLease(run, data.accountId)
  const givenId = data.emailId || randomUUID()
  return run.draftTurns.within(held, givenId, async emailId => {
    if (emailId !== givenId)
      context.log.debug('queueDraftUpsert alias hit', { stale: givenId, real: emailId })
    const save = buildDraftSave(run, updateMessageIds(context, data), emailId)
    if (!held?.isOvertaken) await storeSave(context, run, lease, save)
    return { emailId, provisional: save.provisional }
  })
}

/**
 * Queues a save without waiting for an upload of the draft, and that upload is not tried again. Also takes the text of
 * a send.
 */
export const storeDraftSaveNow = async (context: OpsContext, given: ComposeEmailData): Promise<void> => {
  const run = _assertStarted(context)
  const data = updateMessageIds(context, removeSendFields(given))
  const save = buildDraftSave(run, data, resolveEmailId(context, data.emailId || randomUUID()))
  await storeSave(context, run, captureLease(run, data.accountId), save)
}

/**
 * Stores text whose turn comes after an upload, in the row of that upload: it can take minutes, and the process may end
 * before. The cached draft gets the text only in its turn, under the id that the upload gives the draft. Never fails.
 */
export const keepWaitingText = async (context: OpsContext, given: ComposeEmailData): Promise<void> => {
  const { run, log } = context
  if (!run || !given.emailId || !run.draftTurns.hasUpload(given.emailId)) return
  const emailId = run.emailIdAliases.resolve(given.emailId)
  const data = updateMessageIds(context, removeSendFields(given))
  await tryOrWarn(
    error => log.warn('waiting text not kept', { emailId, msg: error }),
    () => run.opQueueStorage.updateDraftSave(buildDraftSave(run, data, emailId, { isAheadOfDraft: true })),
  )
}

const removeSendFields = ({ clientSendId, draftRevision, scheduledTime, ...text }: ComposeEmailData) => text

/**
 * Drops the waiting saves of a draft, which would bring it back after a send or a discard. Returns how many there were.
 */
export const cancelQueuedDraftUpserts = async (
  context: OpsContext,
  emailId: string | null | undefined,
  accountId: string,
): Promise<number> => {
  const { run } = context
  if (!run || !emailId) return 0
  return (await dropSaves(context, run, resolveEmailId(context, emailId), accountId)).length
}

export const deleteDraft = async (
  context: OpsContext,
  accountId: string,
  givenId: string | null | undefined,
  draftId: string | null,
  sourceFolder: string,
  options?: Pick<EnqueueInput, 'silentSuccess'>,
  held?: DraftTurn | null,
): Promise<void> => {
  const run = _assertStarted(context)
  if (!givenId) return
  const { opQueueStorage, cache } = run
  const lease = captureLease(run, accountId)
  await run.draftTurns.within(held, givenId, async emailId => {
    assertLease(lease)
    const unsaved = await tryOrWarn(
      error => context.log.warn('readDiscardedVersions failed', { emailId, reason: error }),
      () => cache?.readDiscardedVersions(emailId),
    )
    assertLease(lease)
    const saves = await dropSaves(context, run, emailId, accountId)
    const isUnknownToServer = saves.some(save => parsePayload(save)?.provisional)
    if (isClientTempEmailId(emailId) && isUnknownToServer && !run.unansweredDrafts.has(emailId)) {
      if ((await opQueueStorage.removeAllForEmail(emailId, accountId)) > 0) context.summary.noteChange()
      assertLease(lease)
      await cache?.removeDraft(emailId, accountId)
      return
    }
    assertLease(lease)
    const opType = 'delete-server-draft'
    const result = await opQueueStorage.enqueue({
      accountId,
      emailId,
      opType,
      apply: { draftId, unsaved },
      sourceFolder,
      ...options,
    })
    _logEnqueueResult(context, opType, accountId, emailId, result)
    await abandonFailedSends(context, run, { emailId, accountId })
    cache?.emitFolderRefresh(accountId, sourceFolder)
    _wakeAccount(context, accountId)
  })
}

/**
 * Replaces a send by a save, because only the send holds what was written after the last save. Returns the send as it
 * was, or null when it no longer has that status. When this fails, the send is still there.
 */
export const turnSendIntoDraft = (
  context: OpsContext,
  run: OpsRun,
  { id: opId, status }: Pick<QueuedOp, 'id' | 'status'>,
  { clientSendId, draftRevision, ...data }: ComposeEmailData,
): Promise<QueuedOp | null> => {
  const lease = captureLease(run, data.accountId)
  return run.draftTurns.within(null, data.emailId || opId, async emailId => {
    assertLease(lease)
    const save = buildDraftSave(run, data, emailId, { isAheadOfDraft: true })
    const replaced = await run.opQueueStorage.replaceSendWithSave(opId, status, save)
    if (replaced?.saved && lease()) {
      await writeLocalDraft(context, run, save)
      announceSave(context, run, save, replaced.saved)
    }
    return replaced?.send ?? null
  })
}

const buildDraftSave = (
  { unansweredDrafts }: OpsRun,
  data: ComposeEmailData,
  emailId: string,
  mark?: Readonly<{ isAheadOfDraft: true }>,
) =>
  ({
    accountId: data.accountId,
    accountEmail: data.accountEmail,
    emailId,
    opType: 'draft-upsert',
    apply: { composeData: { ...data, emailId }, ...mark, unanswered: unansweredDrafts.get(emailId) },
    provisional: !data.emailId || (!data.draftId && isClientTempEmailId(emailId)),
  }) as const

const storeSave = async (context: OpsContext, run: OpsRun, lease: AccountLease, save: DraftSaveInput) => {
  assertLease(lease)
  await writeLocalDraft(context, run, save)
  assertLease(lease)
  announceSave(context, run, save, await run.opQueueStorage.enqueueDraftSave(save))
  await abandonFailedSends(context, run, save)
}

/**
 * Drops the failed sends of a draft that is edited or thrown away. An edited draft is sent again by its composer, as
 * after "Edit draft" in the outbox, and one that is thrown away must not be sent at all.
 */
export const abandonFailedSends = async (
  context: OpsContext,
  { opQueueStorage }: OpsRun,
  { emailId, accountId }: Pick<DraftSaveInput, 'emailId' | 'accountId'>,
): Promise<void> => {
  await tryOrWarn(
    error => context.log.warn('abandonFailedSends failed', { emailId, msg: error }),
    async () => {
      for (const send of await opQueueStorage.removeFailedSends(emailId, accountId))
        await _afterDiscard(context, send)
    },
  )
}

/** Writes the draft into the cache. Never fails, because the row in the queue keeps the text. */
const writeLocalDraft = ({ log }: OpsContext, { cache }: OpsRun, save: DraftSaveInput): Promise<void> => {
  const { composeData } = save.apply
  return tryOrWarn(
    error => log.warn('applyLocalDraftWrite failed', { emailId: save.emailId, msg: error }),
    () => cache?.applyLocalDraftWrite(composeData, save.emailId, composeData.draftId ?? null),
  )
}

const announceSave = (
  context: OpsContext,
  { onDraftSyncState }: OpsRun,
  { accountId, emailId, opType }: DraftSaveInput,
  result: EnqueueResult,
): void => {
  _logEnqueueResult(context, opType, accountId, emailId, result)
  _emitReductionMergedIfNeeded(context, { accountId, emailId, opType, mergedCount: result.mergedCount })
  callListener(context.log, 'onDraftSyncState', () =>
    onDraftSyncState?.({ accountId, emailId, state: 'queued' }),
  )
  _wakeAccount(context, accountId)
}

const dropSaves = async (
  { summary }: OpsContext,
  run: OpsRun,
  emailId: string,
  accountId: string,
): Promise<readonly QueuedOp[]> => {
  const saves = await run.opQueueStorage.removeUnfinishedDraftSaves(emailId, accountId)
  if (saves.length > 0) summary.noteChange()
  return saves
}
