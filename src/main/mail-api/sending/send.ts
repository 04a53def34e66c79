// Nothing is repeated here. The operation queue does that with the same client send id, for which the
// backend delivers only once.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { IMAP_MESSAGE_REF_PREFIX } from '#shared/mail/message-ids.ts'
import { filledText, firstOf, type WireRecord, wireText } from '#shared/read-fields.ts'
import type { ComposeAttachmentRef, ComposeEmailData } from '#shared/types/compose.ts'
import { EMAILS_PATH, postQueuedChange } from '../actions/single-actions.ts'
import { orvisto } from '../cloud-files/orvisto.ts'
import { errorCode } from '../direct/classify-failure.ts'
import { nativeProfileOf } from '../direct/imap/imap-session.ts'
import { isMissingFolder } from '../direct/imap/open-folder.ts'
import type { NativeAttachment, NativeImap } from '../direct/native-imap.ts'
import { downloads } from '../files/downloads.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { _composeWireBody, accountEmailOf, mimeTypeOf } from './compose-body.ts'
import { assertDelivered } from './delivery-outcome.ts'
import { createSmtpOutcomeReporter } from './smtp-outcomes.ts'

export type SendResult = Readonly<{
  /** Empty when unknown. */
  messageId: string
  platform: string
  /** An earlier attempt had already been delivered, so this one was not. */
  deduplicated?: true
  /** The server's own list of files that are missing from the sent message. */
  failedAttachments?: unknown
  sentCopyStatus?: string
  /** Whether the server has sent its stored draft, and if not, why. */
  sendMode?: string
  fallbackReason?: string
  /** The relay has replaced the Message-ID, and the new one is unknown. */
  messageIdProvisional?: true
}>

export type GroupReplyResult = Readonly<{ sent: boolean; platform: string; via: string }>

const IMAP_SEND_TIMEOUT_MS = 45_000
const SEND_TIMEOUT_MS = 60_000

export const sends = (api: MailApi) => {
  const reportSmtpOutcome = createSmtpOutcomeReporter()
  return {
    async sendEmail(data: ComposeEmailData): Promise<SendResult> {
      const send = () => sendThroughBackend(api, data)
      if (!isImapAccountId(data.accountId)) return send()
      const served = await api.direct._direct(data.accountId, 'sendEmail', imap =>
        reportSmtpOutcome(data, { route: 'native', profile: nativeProfileOf(imap) }, () =>
          sendFromDevice(api, imap, data),
        ),
      )
      if (served) return served.value
      const profile = api.resolvers.imapProfileOf(data.accountId)
      return reportSmtpOutcome(data, { route: 'server_fallback', profile }, send)
    },

    /** Posts into the conversation of a group, in the name of the user and not of the group. */
    async outlookGroupReply(data: ComposeEmailData): Promise<GroupReplyResult> {
      if (!data.groupId || !data.threadId) throw new Error('outlookGroupReply requires groupId and threadId')
      if (data.attachments?.length)
        throw new MailApiError({
          message: 'Attachments are not supported on M365 group thread replies.',
          status: 422,
          code: 'group_reply_attachments_unsupported',
        })
      const answer = await postQueuedChange(api, 'outlookGroupReply', `${EMAILS_PATH}/outlook-group-reply`, {
        email: accountEmailOf(data),
        account_email: accountEmailOf(data),
        group_id: data.groupId,
        thread_id: data.threadId,
        body: data.body,
        content_type: mimeTypeOf(data),
        attachments: [],
      })
      return {
        sent: answer.sent === true,
        platform: filledText(answer.platform) ?? 'outlook',
        via: filledText(answer.via) ?? 'group_conversation',
      }
    },
  }
}

const sendFromDevice = async (
  api: MailApi,
  imap: NativeImap,
  data: ComposeEmailData,
): Promise<SendResult> => {
  const messageId = _composeWireBody(data).rfc_message_id
  if (!messageId) throw new MailApiError({ message: 'A stable send intent is required' })
  const senderName = api.resolvers.senderNameOf(data.accountId)
  return imap.smtp.send(data, messageId, file => readAttachmentBytes(api, imap, file, data), { senderName })
}

/** Uses the session of the send itself: waiting for another one here could block forever. */
const readAttachmentBytes = async (
  api: MailApi,
  imap: NativeImap,
  file: ComposeAttachmentRef,
  { emailId }: ComposeEmailData,
): Promise<Uint8Array> => {
  const { id, originMessageId, originAttachmentId, filename } = file
  if (originMessageId && originAttachmentId) {
    const held = await readFileOf(imap, originMessageId, originAttachmentId)
    return (held ?? (await readMovedFile(imap, file, originAttachmentId))).content
  }
  const storageUrl = await findStorageUrl(api, file)
  if (storageUrl) return downloads(api).downloadAttachmentFromStorageUrl(storageUrl, filename)
  // Another program has written the draft and added the file to it.
  const held = id && emailId?.startsWith(IMAP_MESSAGE_REF_PREFIX) && (await readFileOf(imap, emailId, id))
  if (held) return held.content
  throw attachmentUnavailable()
}

/** Returns null when another program has moved or deleted the message. */
const readFileOf = (
  imap: NativeImap,
  messageId: string,
  attachmentId: string,
): Promise<NativeAttachment | null> => unlessGone(imap.attachment(messageId, attachmentId))

const unlessGone = async <Result>(reading: Promise<Result>): Promise<Result | null> => {
  try {
    return await reading
  } catch (error) {
    if (isMissingFolder(error) || ['not_found', 'history_expired'].includes(errorCode(error))) return null
    throw error
  }
}

const readMovedFile = async (
  imap: NativeImap,
  { filename, originRfcMessageId }: ComposeAttachmentRef,
  attachmentId: string,
): Promise<NativeAttachment> => {
  for await (const messageId of imap.findInFolders(originRfcMessageId ?? '')) {
    // A copy that came back from a mailing list has the same Message-ID, but other parts.
    const message = await unlessGone(imap.read(messageId))
    const isSame = message?.attachments.some(file => file.id === attachmentId && file.filename === filename)
    const file = isSame && (await readFileOf(imap, messageId, attachmentId))
    if (file) return file
  }
  throw attachmentUnavailable()
}

const attachmentUnavailable = (): MailApiError =>
  new MailApiError({
    message: 'Attachment bytes are unavailable; reattach the file',
    code: 'attachment_unavailable',
    retryable: false,
  })

/** The link to a file of the cloud drive expires after an hour, and a message may wait longer. */
const findStorageUrl = async (
  { transport: { auth, urlOf } }: MailApi,
  { storageUrl, orvistoFileId: fileId, orvistoPath: path, filename }: ComposeAttachmentRef,
): Promise<string | null | undefined> => {
  if (!fileId && !path) return storageUrl
  const drive = orvisto({ auth, environment: { getURL: urlOf } })
  // The old link may still work. If not, its download gives the reason.
  const renewed = await drive.resolveOrvistoFile({ path, fileId, filename }).catch(() => undefined)
  return renewed?.storageUrl ?? storageUrl
}

const sendThroughBackend = async (api: MailApi, data: ComposeEmailData): Promise<SendResult> => {
  const isImap = isImapAccountId(data.accountId)
  const body = _composeWireBody(data)
  const timeout = isImap ? IMAP_SEND_TIMEOUT_MS : SEND_TIMEOUT_MS
  const answer = await postQueuedChange(api, 'sendEmail', `${EMAILS_PATH}/send`, body, { timeout })
  assertDelivered(answer, { isImap })
  return parseSendResult(answer, body.rfc_message_id)
}

const parseSendResult = (answer: WireRecord, ownMessageId = ''): SendResult => {
  const { sent_copy_status: sentCopyStatus, send_mode: sendMode, fallback_reason: fallbackReason } = answer
  const failedAttachments = firstOf(answer, 'failed_attachments', 'failedAttachments')
  return {
    messageId: filledText(firstOf(answer, 'message_id', 'messageId')) ?? ownMessageId,
    platform: wireText(answer.platform),
    ...(answer.deduplicated === true && { deduplicated: true }),
    ...(failedAttachments !== undefined && { failedAttachments }),
    ...(typeof sentCopyStatus === 'string' && { sentCopyStatus }),
    ...(typeof sendMode === 'string' && { sendMode }),
    ...(typeof fallbackReason === 'string' && { fallbackReason }),
  }
}
