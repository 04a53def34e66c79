// Gmail gives a draft another message when another device saves it. Whoever has it open here goes on with that one.

import type { EmailRow } from '#shared/types/email.ts'
import { _resolveDraftsFolderId } from '../folder-lookups.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _pullDraftDetailIntoCache } from './draft-rows.ts'

/** Of a draft whose message has gone from the server. Answers whether it lives on. Never fails. */
export const followDraftSavedElsewhere = async (
  mailbox: MailboxContext,
  former: EmailRow,
): Promise<boolean> => {
  const isCurrent = captureAccountCacheLease(mailbox, former.accountId)
  try {
    const present = await readPresentMessage(mailbox, former)
    if (!isCurrent()) return false
    // What the user has written meanwhile is on its way, and takes the draft along.
    if (await mailbox.storage?.isDraftAtWork(former.id)) return true
    if (!present?.draftId) return false
    mailbox.opsService?.followSavedElsewhere(former, present)
    mailbox.sendToRenderers('mail', 'onDraftIdRewired', {
      accountId: former.accountId,
      oldId: former.id,
      newId: present.id,
      draftId: present.draftId,
      isSavedElsewhere: true,
    })
    return true
  } catch (error) {
    mailbox.log.warn('draft saved elsewhere not followed', { emailId: former.id, reason: error })
    return false
  }
}

/** Null also when its text cannot be read. */
const readPresentMessage = async (
  mailbox: MailboxContext,
  { accountId, draftId }: EmailRow,
): Promise<EmailRow | null> => {
  const { storage, syncManager } = mailbox
  if (!storage || !draftId) return null
  const find = () => storage.findMessageOfDraft(accountId, draftId)
  const update = () =>
    syncManager?.updateFolder(accountId, _resolveDraftsFolderId(mailbox, accountId), {
      bypassThrottle: true,
      rerunAfterInFlight: true,
    })
  const emailId = (await find()) ?? ((await update()) && (await find()))
  if (!emailId) return null
  await _pullDraftDetailIntoCache(mailbox, emailId, accountId)
  const present = await storage.getEmail(emailId)
  return present?.htmlBody || present?.textBody ? present : null
}
