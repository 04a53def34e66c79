// Posts a message to the team chat. The server fetches the message from the provider itself. Nothing is
// repeated here: a caller that tries again sends the same key, and gets the first delivery back.

import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  omitUndefined,
  recordOf,
  type WireRecord,
  wordOf,
} from '#shared/read-fields.ts'
import type {
  DezarudForward,
  ForwardedAttachment,
  ForwardedMessage,
  ForwardToDezarudResult,
} from '#shared/types/dezarud-forward.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'

type Forward = Omit<DezarudForward, 'accountId'> & ForwardedMessage

/**
 * The parser accepts these platforms in an answer and rejects the whole answer for another one.
 */
const PLATFORMS: readonly ForwardedMessage['platform'][] = ['gmail', 'outlook', 'imap']
const DELIVERY_STATUSES = ['processed', 'already_processed'] as const

const ACTION = 'forwardToDezarud'
const FORWARD_PATH = '/api/vu-zodar/emails/forward-to-dezarud'

/**
 * A failing status becomes an error through `readRefusal`. A successful one still has to pass
 * `parseResult`, so an answer of the wrong shape rejects as well.
 */
export const teamChatForwards = ({ transport }: MailApi) => ({
  async forwardToDezarud(forward: Forward): Promise<ForwardToDezarudResult> {
    // The caller owns this key and must keep it unchanged when it tries again, or the server
    // cannot recognise the repeat.
    const headers = { 'Idempotency-Key': forward.idempotencyKey }
    const { ok, status, data } = await transport.post(ACTION, FORWARD_PATH, forwardBody(forward), { headers })
    if (!ok) throw readRefusal(status, recordOf(data))
    return parseResult(recordOf(data))
  },
})

/**
 * An empty caption is still sent. The group ids go together or not at all, and an empty id counts
 * as absent.
 */
const forwardBody = ({ caption, groupId, conversationId, ...forward }: Forward) => ({
  message_id: forward.messageId,
  account_id: forward.accountId,
  account_email: forward.accountEmail,
  platform: forward.platform,
  channel_id: forward.channelId,
  ...(caption !== undefined && { caption }),
  ...(groupId && conversationId && { group_id: groupId, conversation_id: conversationId }),
})

/**
 * `detail` may be a record with its own message and code, or plain text. With the text "Archived
 * channel" and status 409, the message is that text and the code becomes `http_409`. With only
 * `error_code` "busy" and status 503, the code is `busy` and the message is built from the status.
 */
const readRefusal = (httpStatus: number, { detail, error_code: errorCode }: WireRecord): MailApiError => {
  const { message, code } = recordOf(detail)
  return new MailApiError({
    message: filledText(message) ?? filledText(detail) ?? `${ACTION} HTTP ${httpStatus}`,
    code: filledText(code) ?? filledText(errorCode) ?? `http_${httpStatus}`,
    httpStatus,
  })
}

/** Readers of required values, which throw an error that names `subject`. */
const requiredOf = (subject: string) => {
  // Only undefined counts as missing, so 0 and an empty string pass. The readers give undefined
  // for a value of the wrong type, which lets this one check refuse both absent and unusable
  // fields.
  const required = <Value>(value: Value | undefined): Value => {
    if (value === undefined) throw new MailApiError({ message: `${ACTION}: invalid ${subject}` })
    return value
  }
  const text = (value: unknown) => required(typeof value === 'string' ? value : undefined)
  return {
    required,
    text,
    // A number is turned into text, so 7 becomes "7". Other values that are not text are refused.
    messageId: (value: unknown) => text(typeof value === 'number' ? `${value}` : value),
  }
}

/**
 * Returns a full result or throws: one unusable required field, even in a single attachment,
 * rejects the whole answer.
 */
const parseResult = (answer: WireRecord): ForwardToDezarudResult => {
  const { required, text, messageId } = requiredOf('response')
  const source = recordOf(answer.source)
  const { status, recipients } = recordOf(answer.delivery)
  // The value is not kept. The call refuses an answer whose own status is not `ok`, even when the
  // HTTP status reports success.
  required(wordOf(['ok'], answer.status))
  return {
    source: {
      messageId: text(source.message_id),
      accountId: text(source.account_id),
      accountEmail: text(source.account_email),
      platform: required(wordOf(PLATFORMS, source.platform)),
    },
    channelId: text(answer.channel_id),
    cometMessageId: messageId(answer.comet_message_id),
    delivery: {
      status: required(wordOf(DELIVERY_STATUSES, status)),
      recipients: required(Array.isArray(recipients) && recipients.every(isRecord) ? recipients : undefined),
    },
    attachments: required(Array.isArray(answer.attachments) ? answer.attachments : undefined)
      .map(recordOf)
      .map(parseAttachment),
  }
}

/**
 * `index` must be a whole number, while `size_bytes` need only be finite. The dimensions and the
 * duration are read without `required`, so an unusable value there drops the field instead of
 * rejecting the attachment.
 */
const parseAttachment = (fields: WireRecord): ForwardedAttachment => {
  const { required, text, messageId } = requiredOf('attachment response')
  return omitUndefined({
    attachmentRef: text(fields.attachment_ref),
    cometMessageId: messageId(fields.comet_message_id),
    index: required(Number.isInteger(fields.index) ? finiteNumber(fields.index) : undefined),
    source: text(fields.source),
    fileName: text(fields.file_name),
    contentType: text(fields.content_type),
    sizeBytes: required(finiteNumber(fields.size_bytes)),
    mediaCategory: text(fields.media_category),
    sha256: text(fields.sha256),
    width: finiteNumber(fields.width),
    height: finiteNumber(fields.height),
    durationSeconds: finiteNumber(fields.duration_seconds),
  })
}
