// Puts a message into the queue, or prepares one that passes it by.

import { randomUUID } from 'node:crypto'
import type { ComposeEmailData, UnsavedVersions } from '#shared/types/compose.ts'
import type { AccountLease } from '../../sync/cache/account-leases.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { _logEnqueueResult } from '../actions/action-log.ts'
import type { OpsContext, OpsRun } from '../ops-context.ts'
import { _assertStarted, _wakeAccount, captureLease } from '../queue-access.ts'
import { tryOrWarn } from '../queue-log.ts'
import type { DraftTurn } from './draft-turns.ts'
import { updateMessageIds } from './present-ids.ts'
import { cancelQueuedDraftUpserts } from './queued-drafts.ts'
import { readDraftIdForSend } from './server-draft-id.ts'

export type SendOptions = Readonly<{
  /** Until this time the send can be taken back. */
  initialNextRetryAt?: number
  initialAttemptCount?: number
}>

/** The ids that a request past the queue names, so that the server removes the draft. */
export type DirectDispatch = Readonly<{ emailId: string | null; draftId: string | null }>

/** Returns the id of the queued send. */
export const queueSend = async (
  context: OpsContext,
  given: ComposeEmailData,
  options: SendOptions = {},
  held?: DraftTurn | null,
): Promise<string> => {
  const run = _assertStarted(context)
  const data = { ...given, clientSendId: given.clientSendId || randomUUID() }
  if (!data.emailId) return enqueueSend(context, run, updateMessageIds(context, data), options)
  const lease = captureLease(run, data.accountId)
  return run.draftTurns.within(held, data.emailId, async emailId => {
    assertLease(lease)
    return queueSendOfDraft(context, run, { ...updateMessageIds(context, data), emailId }, options, lease)
  })
}

export const prepareDirectDispatch = async (
  context: OpsContext,
  givenId: string | null | undefined,
  accountId: string,
  held?: DraftTurn | null,
): Promise<DirectDispatch> => {
  const run = _assertStarted(context)
  if (!givenId) return { emailId: null, draftId: null }
  return run.draftTurns.within(held, givenId, async emailId => {
    await cancelQueuedDraftUpserts(context, emailId, accountId)
    return { emailId, draftId: await readDraftIdForSend(run, context.log, emailId, accountId) }
  })
}

const queueSendOfDraft = async (
  context: OpsContext,
  run: OpsRun,
  data: ComposeEmailData & Readonly<{ emailId: string }>,
  options: SendOptions,
  lease: AccountLease,
): Promise<string> => {
  const { log } = context
  const { cache } = run
  const { emailId, accountId } = data
  await cancelQueuedDraftUpserts(context, emailId, accountId)
  const unsaved = await tryOrWarn(
    error => log.warn('readUnsavedVersions failed', { emailId, reason: error }),
    () => cache?.readUnsavedVersions(emailId, data),
  )
  assertLease(lease)
  const opId = await enqueueSend(context, run, data, options, unsaved)
  // The draft has been hidden together with the new row. The windows are told here.
  if (await hideDraft(context, run, data)) log.info('send marked in-flight', { emailId, opId })
  await removeFailedSends(context, emailId, accountId)
  return opId
}

/**
 * Hides a draft while its message waits or is on its way: it could be sent from the list once more, or written in.
 * Returns whether there was a draft to hide.
 */
export const hideDraft = async (
  { log }: OpsContext,
  { cache }: OpsRun,
  { emailId, accountId, deliveryMode }: ComposeEmailData & Readonly<{ emailId: string }>,
): Promise<boolean> => {
  if (deliveryMode === 'outlook_group_reply') return false
  const isMarked = await tryOrWarn(
    error => log.warn('markSendingIfEligible failed', { emailId, reason: error }),
    () => cache?.markSendingIfEligible(emailId, accountId),
  )
  return isMarked === true
}

/**
 * Removes the failed sends of a draft that is sent again, or scheduled. Tried again from the outbox, the message would
 * leave twice.
 */
export const removeFailedSends = async (
  { run, log, summary }: OpsContext,
  emailId: string,
  accountId: string,
): Promise<void> => {
  await tryOrWarn(
    error => log.warn('removeFailedSends failed', { emailId, reason: error }),
    async () => {
      const failed = await run?.opQueueStorage.removeFailedSends(emailId, accountId)
      if (failed?.length) summary.noteChange()
    },
  )
}

const enqueueSend = async (
  context: OpsContext,
  { opQueueStorage }: OpsRun,
  composeData: ComposeEmailData,
  { initialNextRetryAt, initialAttemptCount }: SendOptions,
  unsaved?: UnsavedVersions | null,
): Promise<string> => {
  const { accountId, accountEmail } = composeData
  const emailId = composeData.emailId || null
  const result = await opQueueStorage.enqueue({
    accountId,
    emailId,
    opType: 'send',
    apply: { composeData, unsaved },
    accountEmail,
    initialNextRetryAt,
    initialAttemptCount,
  })
  _logEnqueueResult(context, 'send', accountId, emailId, result)
  _wakeAccount(context, accountId)
  return result.opId
}
