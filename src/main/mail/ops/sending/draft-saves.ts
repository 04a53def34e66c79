// Saving and discarding a draft. The cache has the text at once; the server gets it when the worker comes to it.

import { randomUUID } from 'node:crypto'
import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import type { AccountLease } from '../../sync/cache/account-leases.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { _emitReductionMergedIfNeeded, _logEnqueueResult } from '../actions/action-log.ts'
import { parsePayload } from '../op-payload.ts'
import type { OpsContext, OpsRun } from '../ops-context.ts'
import { _assertStarted, _wakeAccount } from '../queue-access.ts'
import { callListener } from '../queue-log.ts'
import { captureLease, tryOrWarn } from './cache-calls.ts'

/** From now on the caller knows the draft by `emailId`. Provisional: no server has seen it yet. */
export type QueuedDraft = Readonly<{ emailId: string; provisional: boolean }>

/**
 * Without a run there are no aliases to ask, so the id comes back as it was given. With one, a
 * whole chain is followed: after a became b and b became c, asking for a gives c.
 */
export const resolveEmailId = ({ run }: OpsContext, emailId: string): string =>
  run?.emailIdAliases.resolve(emailId) ?? emailId

/**
 * Settles once the save is stored in the queue, not when the server has it. The caller must go on
 * with the returned id, which may differ from the one it gave.
 */
export const queueDraftUpsert = async (context: OpsContext, data: ComposeEmailData): Promise<QueuedDraft> => {
  const run = _assertStarted(context)
  const lease = captureLease(run, data.accountId)
  // An empty id counts as missing too. The fresh id also names the turn, so a new draft waits for
  // no earlier one.
  const givenId = data.emailId || randomUUID()
  return run.draftTurns.take(givenId, async emailId => {
    // The lease dates from before the wait for earlier turns, and may have ended during it.
    assertLease(lease)
    if (emailId !== givenId) context.log.debug(`queueDraftUpsert alias hit stale:${givenId} real:${emailId}`)
    // A draft without an id is provisional, and so is one with a temporary id and no draft id. A
    // temporary id together with a draft id is not, because the draft id comes from a server.
    const provisional = !data.emailId || (!data.draftId && isClientTempEmailId(emailId))
    await storeDraftSave(context, run, data, { emailId, provisional }, lease)
    return { emailId, provisional }
  })
}

/** A save that came after a send or a discard would bring the draft back. Answers how many there were. */
export const cancelQueuedDraftUpserts = async (
  context: OpsContext,
  emailId: string | null | undefined,
  accountId: string,
): Promise<number> => {
  const { run } = context
  if (!run || !emailId) return 0
  // Takes no turn of its own, so work that already holds the draft's turn can call this. Asking
  // for a second turn there would wait for ever.
  return (await dropSaves(context, run, resolveEmailId(context, emailId), accountId)).length
}

export const deleteDraft = async (
  context: OpsContext,
  accountId: string,
  givenId: string | null | undefined,
  draftId: string | null,
  sourceFolder: string,
): Promise<void> => {
  const run = _assertStarted(context)
  if (!givenId) return
  const { opQueueStorage, cache } = run
  const lease = captureLease(run, accountId)
  await run.draftTurns.take(givenId, async emailId => {
    assertLease(lease)
    const saves = await dropSaves(context, run, emailId, accountId)
    // Both conditions are needed before the discard may stay local. A temporary id with no
    // provisional save left in the queue, for instance when `saves` is empty, does not prove that
    // the server has no draft, so a deletion is queued then.
    if (isClientTempEmailId(emailId) && saves.some(save => parsePayload(save)?.provisional)) {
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
      apply: { draftId },
      sourceFolder,
    })
    _logEnqueueResult(context, opType, accountId, emailId, result)
    cache?.emitFolderRefresh(accountId, sourceFolder)
    // Woken last, when the operation is already stored for the worker to find.
    _wakeAccount(context, accountId)
  })
}

/** The queue's row keeps the text: only when that cannot be stored does the save fail. */
const storeDraftSave = async (
  context: OpsContext,
  run: OpsRun,
  data: ComposeEmailData,
  { emailId, provisional }: QueuedDraft,
  lease: AccountLease,
): Promise<void> => {
  const { log } = context
  const { accountId, accountEmail } = data
  const composeData = { ...data, emailId }
  await tryOrWarn(log, `applyLocalDraftWrite failed email_id:${emailId} msg:`, () =>
    run.cache?.applyLocalDraftWrite(composeData, emailId, data.draftId ?? null),
  )
  // Stands outside `tryOrWarn`, which would only log the failure: here an ended lease must stop
  // the save before anything is queued.
  assertLease(lease)
  const save = { accountId, emailId, opType: 'draft-upsert' } as const
  const result = await run.opQueueStorage.enqueueDraftSave({
    ...save,
    apply: { composeData },
    accountEmail,
    provisional,
  })
  _logEnqueueResult(context, save.opType, accountId, emailId, result)
  _emitReductionMergedIfNeeded(context, { ...save, mergedCount: result.mergedCount })
  // Told only after the row is stored, so a save that could not be queued is never reported as
  // queued.
  callListener(log, 'onDraftSyncState', () => run.onDraftSyncState?.({ accountId, emailId, state: 'queued' }))
  _wakeAccount(context, accountId)
}

const dropSaves = async (
  { summary }: OpsContext,
  { opQueueStorage }: OpsRun,
  emailId: string,
  accountId: string,
): Promise<readonly QueuedOp[]> => {
  // The removed rows are handed back because a discard still reads their payloads, while a
  // cancellation only counts them.
  const saves = await opQueueStorage.removeUnfinishedDraftSaves(emailId, accountId)
  if (saves.length > 0) summary.noteChange()
  return saves
}
