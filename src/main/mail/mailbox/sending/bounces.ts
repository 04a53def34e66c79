// Turns an Outlook send that is still on its way into a failed draft when a report says that it has bounced.

import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import { isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { isClientTempEmailId, normalizeMessageId } from '#shared/mail/message-ids.ts'
import { textOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { NewEmailsEvent } from '../../sync/sync-types.ts'
import { getAccountEmail } from '../accounts/lookups.ts'
import { leaseStorage } from '../cache-bridge/leased-storage.ts'
import { emitDraftsFolder } from '../drafts/draft-rows.ts'
import { _resolveDraftsFolderId } from '../folder-lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _emitOutboxFolder } from '../window-events.ts'
import { measureSendingMs } from './send-confirmation.ts'

type ReadAccount = Readonly<{ accountId: string; accountEmail: string }>

const NEWEST_MESSAGES = 200

const _NDR_FROM_RE = /(?:postmaster|mailer-daemon|microsoftexchange[\da-f]*)@/i
const _NDR_SUBJECT_RE = /^(?:undeliverable|delivery has failed|delivery status notification)/i

export const _inspectPossibleNdrs = async (
  mailbox: MailboxContext,
  { accountId, emails, sendId }: Pick<NewEmailsEvent, 'accountId' | 'emails'> & Readonly<{ sendId?: string }>,
): Promise<void> => {
  if (!isOutlookAccountId(accountId)) return
  const suspects = emails.filter(isBounceSuspect)
  const storage = leaseStorage(mailbox, accountId)
  const accountEmail = getAccountEmail(mailbox, accountId)
  if (suspects.length === 0 || !storage || !accountEmail) return
  const sending = await storage().listSendingEmails(accountId)
  const sends = sending.filter(({ id }) => sendId === undefined || id === sendId)
  if (sends.length === 0) return

  const account = { accountId, accountEmail }
  const messageIds = await Promise.all(sends.map(send => findMessageId(mailbox, send, account)))
  for (const suspect of suspects) {
    const report = await readReport(mailbox, suspect, account)
    for (const [index, send] of sends.entries()) {
      const messageId = messageIds[index]
      if (messageId && report.includes(messageId) && (await storage().failEmailSending(send.id)))
        announceBounce(mailbox, send, suspect.id)
    }
  }
}

/**
 * Reads the stored reports again before a send is given up: the text of its report may have been out of reach when that
 * came. Only recent ones are read, since an older report names the same Message-ID when the draft has come back before.
 */
export const inspectStoredReports = async (
  mailbox: MailboxContext,
  { id: sendId, accountId, sinceMs }: Readonly<{ id: string; accountId: string; sinceMs: number }>,
): Promise<void> => {
  if (!isOutlookAccountId(accountId)) return
  const recent = await mailbox.storage?.listRecentEmails({ accountId, sinceMs, limit: NEWEST_MESSAGES })
  await _inspectPossibleNdrs(mailbox, { accountId, sendId, emails: recent?.map(({ email }) => email) ?? [] })
}

/**
 * Whether a message may be such a report. A wrong suspicion costs one read: only a report with the send's Message-ID
 * counts.
 */
export const isBounceSuspect = ({ from, subject }: Pick<EmailRow, 'from' | 'subject'>): boolean =>
  _NDR_FROM_RE.test(textOf(from)) || _NDR_SUBJECT_RE.test(textOf(subject))

/**
 * Finds the Message-ID of a send. The answer to a save does not tell it, so a draft that no sync has read is asked for.
 */
const findMessageId = async (
  { api, log }: MailboxContext,
  { id, messageId }: EmailRow,
  account: ReadAccount,
): Promise<string> => {
  if (messageId || isClientTempEmailId(id)) return normalizeMessageId(messageId)
  const draft = await api
    .readEmail({ emailId: id, ...account })
    .catch(error => void log.warn('NDR draft fetch failed', { emailId: id, reason: error }))
  return normalizeMessageId(draft?.messageId)
}

const readReport = async (
  { api, log }: MailboxContext,
  { id, subject, snippet }: ParsedEmail,
  account: ReadAccount,
): Promise<string> => {
  const report = await api
    .readEmail({ emailId: id, ...account })
    .catch(error => void log.warn('NDR body fetch failed', { emailId: id, reason: error }))
  return [subject, snippet, report?.htmlBody, report?.textBody].join('\n')
}

const announceBounce = (mailbox: MailboxContext, send: EmailRow, reportId: string): void => {
  const { id: emailId, accountId, subject } = send
  const ageMs = measureSendingMs(mailbox, send.sendingSince)
  mailbox.log.warn('send failed via NDR', { emailId, ndrId: reportId, ageMs: ageMs ?? 'unknown' })
  trackEvent('mail_send_ndr', {
    provider: 'outlook',
    kind: 'submission',
    ...(ageMs !== undefined && { age_ms: ageMs }),
  })
  emitDraftsFolder(mailbox, accountId)
  _emitOutboxFolder(mailbox, accountId)
  const folderId = _resolveDraftsFolderId(mailbox, accountId)
  mailbox.notifySendFailed?.({ subject: textOf(subject), emailId, accountId, folderId })
}
