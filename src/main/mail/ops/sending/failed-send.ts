// Restores the draft of a send that has failed for good.

import { isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { bareAddressOf } from '#shared/mail/addresses.ts'
import { splitAtSeparators } from '#shared/mail/recipients.ts'
import { parseRecipientRefusal } from '#shared/mail/refused-recipients.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { composeDataOf, formerTextsOf } from '../op-payload.ts'
import type { OpsContext } from '../ops-context.ts'
import { captureLease } from '../queue-access.ts'
import { tryOrWarn } from '../queue-log.ts'

/** Whether the server may have delivered the message, and removed its draft. */
export const mayHaveLeft = ({ lastErrorCode }: QueuedOp): boolean =>
  lastErrorCode === 'send_outcome_unknown' || lastErrorCode === 'group_reply_outcome_unknown'

/**
 * Whether a Sent copy may replace the draft. The user is told to look in Sent, and at Outlook the copy there may have
 * the draft's id.
 */
export const maySentCopyReplaceDraft = ({ accountId, lastErrorCode }: QueuedOp): boolean =>
  isOutlookAccountId(accountId) && lastErrorCode === 'send_outcome_unknown'

/**
 * Returns the message of a send as its draft gets it back. When a server has refused only some recipients, such as
 * those beyond its limit, the draft is for them alone: all others have the message, and would get it again.
 */
export const draftOfSend = (op: QueuedOp): ComposeEmailData | null => {
  const data = composeDataOf(op)
  const refused = splitAtSeparators((mayHaveLeft(op) && parseRecipientRefusal(op.lastError)) || '').map(
    bareAddressOf,
  )
  if (!data || refused.length === 0) return data
  const keepRefused = (people: readonly string[] = []) =>
    people.filter(person => refused.includes(bareAddressOf(person)))
  const [to, cc, bcc] = [keepRefused(data.to), keepRefused(data.cc), keepRefused(data.bcc)]
  const left = [...to, ...cc, ...bcc].map(bareAddressOf)
  // A server can write an address differently than the user did, and no recipient may get lost.
  return refused.every(address => address && left.includes(address)) ? { ...data, to, cc, bcc } : data
}

/**
 * Restores the draft of a failed send. `op` must hold its failure. A message that never was a draft becomes one. Never
 * fails.
 */
export const _restoreFailedSendDraft = async (
  { run, log, summary }: OpsContext,
  op: QueuedOp,
): Promise<void> => {
  const { id: opId, accountId } = op
  const cache = run?.cache
  if (!run || !cache?.resolveAccountEmail(accountId)) return
  const data = draftOfSend(op)
  // Uses the operation's own id. When the process ends before the row knows its draft, the next attempt finds the same
  // one.
  const emailId = op.emailId ?? (data && opId)
  if (!emailId) return
  const lease = captureLease(run, accountId)
  const write = <Result>(step: string, call: () => Promise<Result>) =>
    tryOrWarn(
      error => log.warn(`send failure ${step} failed`, { opId, msg: error }),
      () => {
        assertLease(lease)
        return call()
      },
    )
  // A service that has failed may have delivered the message first.
  const isOpen =
    maySentCopyReplaceDraft(op) || (isOutlookAccountId(accountId) && op.lastErrorCode === 'http_5xx')
  const expectsCopy = isOpen && op.emailId !== null
  if (expectsCopy && (await write('confirmation check', () => cache.isSendConfirmed(emailId)))) return
  if (data)
    await write('draft restore', () =>
      cache.restoreDraftContentFromSend({ ...data, emailId }, emailId, op.createdAt, formerTextsOf(op)),
    )
  await write('state update', () => cache.setDraftState(emailId, accountId, 'send_failed'))
  if (expectsCopy) await write('sent copy lookup', () => cache.expectSentCopy(accountId))
  if (op.emailId) return
  if (await write('email id attach', () => run.opQueueStorage.attachOpEmailId(opId, emailId)))
    summary.noteChange()
}
