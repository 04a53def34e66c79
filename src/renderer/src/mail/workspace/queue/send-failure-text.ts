// Chooses the text and the first button of the toast about a message that could not be sent.

import { formatBytesCompact } from '#renderer/core/byte-size.ts'
import { getNumberFormat, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import {
  LARGER_THAN_SERVER_TAKES,
  MAX_IMAP_ATTACHMENTS,
  MAX_TOTAL_ATTACHMENT_BYTES,
} from '#shared/mail/limits.ts'
import { listRefusedRecipients } from '#shared/mail/refused-recipients.ts'
import type { SendFailure } from '#shared/types/op-queue.ts'
import { uncertainSendKey } from '../../uncertain-send.ts'

type Translate = (key: string, values?: Record<string, string>) => string

type FailureText = Readonly<{ text: string; subtext?: string | undefined }>

export const selectSendFailureToast = (
  failure: SendFailure,
  t: Translate,
  accountId: string,
): FailureText => {
  const subject = failure.subject || t('mail.toast.untitledSubject')
  const subtext = failure.attachmentsUnsupportedForGroupReply
    ? t('mail.toast.groupReplyAttachmentsUnsupported')
    : failure.keptIn && t('mail.toast.draftInOtherMailbox', { email: failure.keptIn })
  return { subtext, ...describeByCode(failure, subject, t, accountId) }
}

export const selectSendFailureAction = (
  failure: SendFailure,
  accountId: string,
): 'resend_from_primary' | 'open_sent' | null => {
  // When only some recipients were refused, the others have the message, and Sent has its copy.
  const isInSent = !isImapAccountId(accountId) || listRefusedRecipients(failure).length > 0
  if (failure.code === 'send_outcome_unknown') return isInSent ? 'open_sent' : null
  if (failure.code === 'http_5xx') return 'open_sent'
  return failure.canResendFromOwnAddress ? 'resend_from_primary' : null
}

const describeByCode = (
  failure: SendFailure,
  subject: string,
  t: Translate,
  accountId: string,
): FailureText => {
  // The address goes into the first line, as the second one may be cut.
  if (failure.keptIn && !failure.code)
    return { text: t('mail.toast.draftInOtherMailbox', { email: failure.keptIn }), subtext: isolate(subject) }
  const refused = listRefusedRecipients(failure).join(', ')
  if (refused) return { text: t('mail.toast.recipientsRefused', { subject, recipients: refused }) }
  const ownRefusal = isImapAccountId(accountId) && describeOwnRefusal(failure, subject, t)
  if (ownRefusal) return ownRefusal
  switch (failure.code ?? '') {
    case 'unauthorized_from_identity':
      return { text: describeRefusedSender(failure, subject, t) }
    // The service has failed while it was sending the message.
    case 'http_5xx':
      return { text: t('mail.toast.sendOutcomeUnknown', { subject }) }
    case 'send_outcome_unknown':
      return { text: t(uncertainSendKey(accountId), { subject }) }
    case 'group_reply_outcome_unknown':
      return { text: t('mail.toast.groupReplyOutcomeUnknown', { subject }) }
    case 'group_reply_attachments_unsupported':
      return {
        text: t('mail.toast.sendFailed', { subject }),
        subtext: t('mail.toast.groupReplyAttachmentsUnsupported'),
      }
    case 'attachment_unavailable':
      return {
        text: t('mail.toast.sendFailed', { subject }),
        subtext: t('mail.toast.attachmentUnavailable'),
      }
    case 'unresolved_recipient':
      return describeUnresolvedRecipients(failure, subject, t)
    // Happens only with IMAP accounts, whose open connections may go on working with the old password.
    case 'needs_reauth':
      return {
        text: t('mail.toast.sendFailed', { subject }),
        subtext: t('settings.accounts.imapConnect.authRetryTitle'),
      }
    default:
      return { text: readServerWords(failure) || t('mail.toast.sendFailed', { subject }) }
  }
}

/** Describes failures of IMAP accounts, whose mail is sent by this device with error messages for the log. */
export const describeOwnRefusal = (
  { code, message }: Pick<SendFailure, 'code' | 'message'>,
  subject: string,
  t: Translate,
): FailureText | null => {
  const text = t('mail.toast.sendFailed', { subject })
  if (code === 'invalid_request') return { text, subtext: t('mail.toast.invalidAddress') }
  if (code === 'provider_rejected') {
    const isTooLarge = message === LARGER_THAN_SERVER_TAKES
    return { text, subtext: t(isTooLarge ? 'mail.toast.tooLargeForServer' : 'mail.toast.refusedByServer') }
  }
  if (code !== 'attachment_too_large') return null
  const limit = getNumberFormat(uiLocale()).format(MAX_IMAP_ATTACHMENTS)
  const size = formatBytesCompact(MAX_TOTAL_ATTACHMENT_BYTES)
  return { text, subtext: t('mail.toast.filesBeyondLimit', { limit, size }) }
}

/** The server's explanation. Without a code, or with only an HTTP status, the message is our own, for the log. */
const readServerWords = ({ code, message }: SendFailure): string =>
  code && !/^http_\d/i.test(code) ? isolate(message.trim()) : ''

const describeRefusedSender = ({ fromIdentitySource }: SendFailure, subject: string, t: Translate) => {
  if (fromIdentitySource === 'group') return t('mail.toast.sendFailedGroupGrant', { subject })
  if (fromIdentitySource === 'shared') return t('mail.toast.sendFailedSharedOwner', { subject })
  return t('mail.toast.sendFailedVerifyAlias', { subject })
}

const describeUnresolvedRecipients = (
  { unresolvedRecipients = [] }: SendFailure,
  subject: string,
  t: Translate,
): FailureText => {
  const typed = unresolvedRecipients.map(({ value }) => value).filter(value => value.trim())
  if (typed.length === 0) return { text: t('mail.toast.sendFailedUnresolvedRecipientGeneric', { subject }) }

  const text = t('mail.toast.sendFailedUnresolvedRecipient', { recipients: typed.join(', ') })
  const candidates = [...new Set(unresolvedRecipients.flatMap(entry => entry.candidates ?? []))].join(', ')
  if (!candidates) return { text }
  return { text, subtext: t('mail.toast.sendFailedUnresolvedRecipientCandidates', { candidates }) }
}
