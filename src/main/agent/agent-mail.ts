// Saves and sends a message that the agent has written and the user has checked. Neither uses the operation queue, so
// the answer tells whether it has worked.

import { randomUUID } from 'node:crypto'
import type { VURaziClient } from '#main/foundation/http/client.ts'
import { mayHaveArrived } from '#main/mail/ops/dispatch/classify-error.ts'
import { readProviderErrorFields } from '#main/mail-api/mail-api-error.ts'
import { attachmentsToWire, parseReconciledAttachments } from '#main/mail-api/sending/attachment-refs.ts'
import { mimeTypeOf, platformOf } from '#main/mail-api/sending/compose-body.ts'
import { assertDelivered, deliveryUncertain } from '#main/mail-api/sending/delivery-outcome.ts'
import { readMissingFiles } from '#main/mail-api/sending/missing-files.ts'
import { unwrapAnswer } from '#main/mail-api/transport/envelope.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { imapMessageIdForIntent } from '#shared/mail/message-ids.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, omitUndefined, recordOf, type WireRecord } from '#shared/read-fields.ts'
import type {
  VedovudDraftParams,
  VedovudDraftSaveResult,
  VedovudSendResult,
} from '#shared/types/agent-mail.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { HomeContext } from './home/home-context.ts'

const SEND_PATH = '/api/vu-zodar/emails/send'
const SAVE_PATH = '/api/vu-zodar/emails/draft/upsert'
const IMAP_SEND_TIMEOUT_MS = 45_000
/** The same limit as for a message from the composer: the server first fetches its files. */
const SEND_TIMEOUT_MS = 60_000
/** The server may need a long time for the pictures of a large draft. */
const SAVE_TIMEOUT_MS = 300_000

export const agentMailOperations = ({ requests }: HomeContext) => ({
  /** Sends the request once. Each call sends a new message, so repeating it may send the message twice. */
  async sendVedovud(params: VedovudDraftParams): Promise<VedovudSendResult> {
    const { accountId = '' } = params
    const isImap = isImapAccountId(accountId)
    const intentId = randomUUID()
    const ownMessageId = isImap ? imapMessageIdForIntent(accountId, intentId) : undefined
    const client = requests.clientWith({
      headers: { 'Idempotency-Key': intentId },
      timeout: isImap ? IMAP_SEND_TIMEOUT_MS : SEND_TIMEOUT_MS,
    })
    const body = { ..._vedovudBody(params), client_send_id: intentId, rfc_message_id: ownMessageId }
    try {
      await client.post(requests.addressOf(SEND_PATH), body)
    } catch (error) {
      throw mayHaveArrived(error) ? deliveryUncertain(error) : error
    }
    if (hasLostAnswer(client)) throw deliveryUncertain()
    const answer = readAnswer(client, 'sendVedovud')
    assertDelivered(answer, { isImap })
    const missingFiles = readMissingFiles(answer.failed_attachments)
    return omitUndefined({
      messageId: filledText(answer.message_id) ?? ownMessageId,
      missingFiles: missingFiles.length > 0 ? missingFiles : undefined,
    })
  },

  async upsertVedovudDraft(
    params: VedovudDraftParams,
    signal?: AbortSignal,
  ): Promise<VedovudDraftSaveResult> {
    const client = requests.clientWith({ timeout: SAVE_TIMEOUT_MS })
    const body = { ..._vedovudBody(params), auto_save: params.autoSave }
    await client.post(requests.addressOf(SAVE_PATH), body, undefined, { signal })
    const answer = readAnswer(client, 'upsertVedovudDraft')
    return omitUndefined({
      draftId: filledText(answer.draft_id),
      messageId: filledText(answer.message_id),
      attachments: parseReconciledAttachments(answer.attachments),
    })
  },
})

/** Whether the server has failed while it had the message, or a gateway has answered instead. */
const hasLostAnswer = ({ ok, status, data, edgeNotDelivered }: VURaziClient): boolean => {
  if (ok) return !isRecord(data)
  return status >= 500 && !edgeNotDelivered && !readProviderErrorFields(data).retryWithSameKey
}

const readAnswer = (client: VURaziClient, action: string): WireRecord => {
  const envelope = unwrapAnswer(client, action)
  return { ...envelope, ...recordOf(envelope.data) }
}

/** The fields that a sent message and a saved draft share. */
const _vedovudBody = (params: VedovudDraftParams) => {
  const { email, accountId, attachments, emailId: messageId } = params
  const platform = accountId ? platformOf({ accountId }) : undefined
  return {
    email,
    account_email: email,
    account_id: accountId || undefined,
    to: params.to,
    cc: params.cc ?? [],
    bcc: params.bcc ?? [],
    subject: params.subject,
    body: params.body,
    content_type: mimeTypeOf(params),
    include_original: params.includeOriginal ?? false,
    from_address: params.fromAddress || undefined,
    reply_to_message_id: params.replyToMessageId || undefined,
    forward_from_message_id: params.forwardFromMessageId || undefined,
    draft_id: params.draftId || undefined,
    attachments: attachments && attachmentsToWire(attachments, { platform, messageId }),
  }
}

/** Converts the message to the form of the mailbox on this device. */
export const vedovudParamsToComposeData = (
  params: VedovudDraftParams,
  accountEmail: string,
): ComposeEmailData => {
  const { accountId, fromAddress, emailId, draftId } = params
  if (!accountId) throw new Error('The selected mail account is unavailable.')
  return {
    accountId,
    accountEmail,
    ...(fromAddress && { fromAddress }),
    to: [...params.to],
    cc: [...(params.cc ?? [])],
    bcc: [...(params.bcc ?? [])],
    subject: params.subject,
    body: params.body,
    contentType: params.contentType,
    replyToMessageId: params.replyToMessageId ?? null,
    forwardFromMessageId: params.forwardFromMessageId ?? null,
    attachments: params.attachments,
    ...(emailId && { emailId }),
    ...(draftId && { draftId }),
  }
}
