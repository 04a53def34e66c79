// Sends a message that the agent has written and the user has confirmed. It passes the operation queue by, so the answer
// tells what has become of it.

import { randomUUID } from 'node:crypto'
import { attachmentsToWire } from '#main/mail-api/sending/attachment-refs.ts'
import { mimeTypeOf, platformOf } from '#main/mail-api/sending/compose-body.ts'
import { assertDelivered } from '#main/mail-api/sending/delivery-outcome.ts'
import { unwrapAnswer } from '#main/mail-api/transport/envelope.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { imapMessageIdForIntent } from '#shared/mail/message-ids.ts'
import { filledText, omitUndefined, recordOf } from '#shared/read-fields.ts'
import type { VedovudDraftParams, VedovudSendResult } from '#shared/types/agent-mail.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { HomeContext } from './home/home-context.ts'

const SEND_PATH = '/api/vu-zodar/emails/send'
const IMAP_SEND_TIMEOUT_MS = 45_000

export const agentMailOperations = ({ requests }: HomeContext) => ({
  /** Asks once. Each call is a send of its own, so whoever repeats one may send the message twice. */
  async sendVedovud(params: VedovudDraftParams): Promise<VedovudSendResult> {
    const { accountId = '' } = params
    const isImap = isImapAccountId(accountId)
    const intentId = randomUUID()
    const ownMessageId = isImap ? imapMessageIdForIntent(accountId, intentId) : undefined
    const client = requests.clientWith({
      headers: { 'Idempotency-Key': intentId },
      ...(isImap && { timeout: IMAP_SEND_TIMEOUT_MS }),
    })
    const body = { ..._vedovudBody(params), client_send_id: intentId, rfc_message_id: ownMessageId }
    await client.post(requests.addressOf(SEND_PATH), body)
    const envelope = unwrapAnswer(client, 'sendVedovud')
    const answer = { ...envelope, ...recordOf(envelope.data) }
    assertDelivered(answer, { isImap })
    return omitUndefined({ messageId: filledText(answer.message_id) ?? ownMessageId })
  },
})

/** What a sent message and a saved draft have in common. */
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

/** The same message as the mailbox on this device takes it. */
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
