// Ends an Outlook send when its copy arrives. Outlook answers when it has taken the message, which may still bounce.
// The draft stays marked as being sent until the Sent copy arrives (here), a bounce names it (`bounces.ts`) or the wait
// is over (`give-up-sweep.ts`).

import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { SendConfirmCandidates } from '../../sync/sync-types.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { getAccountEmail } from '../accounts/lookups.ts'
import { leaseStorage } from '../cache-bridge/leased-storage.ts'
import { emitDraftsFolder } from '../drafts/draft-rows.ts'
import { _resolveDraftsFolderId, _resolveSentItemsFolderId, findFolderIdByKey } from '../folder-lookups.ts'
import { captureAccountCacheLease, type MailboxLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _emitOutboxFolder } from '../window-events.ts'
import { emitSentFolder } from './sent-row.ts'

export const _handleSendConfirmCandidates = async (
  mailbox: MailboxContext,
  candidates: SendConfirmCandidates,
): Promise<void> => {
  for (const candidate of candidates) await confirmSend(mailbox, candidate)
}

/**
 * Replaces the draft of a send by the server's own message when the draft is not marked. False when that has failed.
 */
export const _adoptDirectSend = async (
  mailbox: MailboxContext,
  data: ComposeEmailData,
  serverId: string,
): Promise<boolean> => {
  const { api, log } = mailbox
  const { accountId } = data
  const lease = captureAccountCacheLease(mailbox, accountId)
  const accountEmail = data.accountEmail || getAccountEmail(mailbox, accountId)
  if (!accountEmail) return false
  const warn = (failure: string) => (error: unknown) =>
    void log.warn(failure, { emailId: serverId, reason: error })
  const message = await api
    .readEmail({ emailId: serverId, accountEmail, accountId })
    .catch(warn('direct-send adoption fetch failed'))
  if (!message?.id) return false
  const folderId =
    findFolderIdByKey(mailbox, accountId, 'sent') ??
    (message.folderId || _resolveDraftsFolderId(mailbox, accountId))
  const row = { ...message, id: serverId, accountId, accountEmail, folderId }
  const adoption = replaceDraftWith(mailbox, row, data.emailId, lease)
  return (await adoption.catch(warn('direct-send adoption failed'))) ?? false
}

/** Returns how long a message has been marked as being sent. Undefined when the mark has no readable time. */
export const measureSendingMs = (
  { now }: MailboxContext,
  sendingSince: string | null | undefined,
): number | undefined => {
  const since = Date.parse(sendingSince ?? '')
  return Number.isNaN(since) ? undefined : Math.max(0, now() - since)
}

const confirmSend = async (
  mailbox: MailboxContext,
  { id, accountId, sendingSince, sentRowId }: SendConfirmCandidates[number],
): Promise<void> => {
  const { log } = mailbox
  const storage = leaseStorage(mailbox, accountId)
  if (!storage) return
  const copyId = sentRowId ?? id
  // A record that merely lacks the draft flag looks like a copy too.
  if (!(await storage().isEmailInFolder(copyId, accountId, _resolveSentItemsFolderId(mailbox, accountId))))
    return log.warn(
      `send-confirm candidate without sent membership email_id:${id} sent_row:${copyId} — leaving in flight`,
    )
  if (!(await storage().clearEmailSending(id))) return
  if (sentRowId) await storage().deleteEmail(id)
  else await storage().removeEmailFromFolder(id, accountId, _resolveDraftsFolderId(mailbox, accountId))

  const matchedBy = sentRowId ? 'msgid' : 'immutable'
  const windowMs = measureSendingMs(mailbox, sendingSince)
  log.info('send confirmed', { emailId: id, matchedBy, windowMs: windowMs ?? 'unknown' })
  trackEvent('mail_send_confirmed', {
    provider: 'outlook',
    matched_by: matchedBy,
    ...(windowMs !== undefined && { window_ms: windowMs }),
  })
  emitSendFolders(mailbox, accountId)
}

const replaceDraftWith = async (
  mailbox: MailboxContext,
  message: EmailRow,
  draftEmailId: string | null | undefined,
  lease: MailboxLease,
): Promise<boolean> => {
  const { cache, storage, log } = mailbox
  const { id, accountId, isDraft } = message
  if (!cache || !storage) return false
  assertLease(lease)
  await cache.setEmail(message, { bypassPendingGuard: true, extrasMode: 'overwrite' })
  assertLease(lease)
  // After a retry from the outbox the row still has the state of the failed attempt.
  await (isDraft
    ? storage.markEmailSending(id, new Date(mailbox.now()).toISOString())
    : storage.clearEmailSendFailed(id))
  assertLease(lease)
  if (draftEmailId && draftEmailId !== id) await cache.removeDraft(draftEmailId)
  assertLease(lease)
  log.info('direct send adopted', { emailId: id, isDraft })
  trackEvent('mail_send_submitted', {
    provider: 'outlook',
    adopted: true,
    has_attachments: message.hasAttachments === true,
    mode: 'full',
  })
  emitSendFolders(mailbox, accountId)
  return true
}

const emitSendFolders = (mailbox: MailboxContext, accountId: string): void => {
  emitDraftsFolder(mailbox, accountId)
  emitSentFolder(mailbox, accountId)
  _emitOutboxFolder(mailbox, accountId)
}
