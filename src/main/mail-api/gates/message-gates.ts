// Stops reads of messages that the provider no longer has.

import { getLogger } from '#main/foundation/logger.ts'
import { isImapAccountId, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { IMAP_MESSAGE_REF_PREFIX } from '#shared/mail/message-ids.ts'
import { recordOf } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { LogFacts } from '#shared/types/log.ts'
import { MailApiError } from '../mail-api-error.ts'
import { MailTelemetry } from '../mail-telemetry.ts'
import type { FinishedRequest } from '../transport/envelope.ts'
import {
  type GateObservation,
  isMessageGone,
  isSuppressionReportable,
  markMessageGone,
  recordSuppressedRead,
} from './message-gone-gate.ts'

/**
 * The message that a request reads. A group's posts may be missing for one user and still exist for the
 * group.
 */
export type ReadTarget = Readonly<{
  accountId?: string | undefined
  emailId: string
  groupId?: string | undefined
  folderId?: string | undefined
}>

export const MESSAGE_GONE_CODE = 'email_not_found'
const LOGGED_ID_LENGTH = 20

const log = getLogger('main')

export const isGroupRead = ({ groupId, folderId }: ReadTarget): boolean =>
  Boolean(groupId) || isGroupFolderId(folderId)

const formatTargetForLog = ({ accountId, emailId }: ReadTarget): LogFacts => ({
  accountId: shortHash(accountId),
  emailId: emailId.slice(-LOGGED_ID_LENGTH),
})

const isMessageGoneEnvelope = (body: unknown): boolean => {
  const { status, error_code: errorCode } = recordOf(body)
  return [status, errorCode].includes(MESSAGE_GONE_CODE)
}

/** Call this for every read that is refused because its message is gone. Only some of them are reported. */
const _noteSuppressedGoneRead = (target: ReadTarget, source: string): void => {
  const suppressedCount = recordSuppressedRead(target.accountId, target.emailId)
  if (!isSuppressionReportable(suppressedCount)) return
  log.warn('[MailApi] message_gone_suppressed', {
    source,
    ...formatTargetForLog(target),
    suppressed: suppressedCount,
  })
  const platform = providerKindFromAccountId(target.accountId)
  MailTelemetry.messageGoneSuppressed({ platform, source, suppressedCount })
}

/**
 * Call this before the request. Throws the server's own error for such a message, so that callers remove the
 * row.
 */
const _assertMessageNotGone = (target: ReadTarget, source: string): void => {
  if (isGroupRead(target) || !isMessageGone(target.accountId, target.emailId)) return
  _noteSuppressedGoneRead(target, source)
  throw new MailApiError({
    message: `${source}: email no longer exists (cached terminal 404)`,
    code: MESSAGE_GONE_CODE,
  })
}

/**
 * Remembers a message that the provider no longer has. The read itself fails later, when the answer is
 * unwrapped.
 */
const _armMessageGoneGate = (
  target: ReadTarget,
  client: FinishedRequest,
  source: string,
  observation: GateObservation,
): void => {
  const { accountId, emailId } = target
  if (client.status !== 404 || !accountId || isGroupRead(target)) return
  if (!isMessageGoneEnvelope(client.data)) {
    log.warn(
      `[MailApi] ${source} 404 without an email_not_found envelope — not gating`,
      formatTargetForLog(target),
    )
    return
  }
  // IMAP ids change with each move, so a missing id says little about the message.
  if (isImapAccountId(accountId) || emailId.startsWith(IMAP_MESSAGE_REF_PREFIX)) return
  if (!markMessageGone(accountId, emailId, observation)) return
  log.warn('[MailApi] message_gone_blacklisted', { source, ...formatTargetForLog(target) })
  MailTelemetry.messageGoneBlacklisted({ platform: providerKindFromAccountId(accountId), source })
}

export const messageGates = { _assertMessageNotGone, _noteSuppressedGoneRead, _armMessageGoneGate }
