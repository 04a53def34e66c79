// Follows a Gmail draft that another device has saved. Gmail gives it another message then, with which an open composer
// goes on.

import type { EmailRow } from '#shared/types/email.ts'
import { _resolveDraftsFolderId } from '../folder-lookups.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _pullDraftDetailIntoCache } from './draft-rows.ts'

/** Must be given a draft whose message is gone from the server. Returns whether the draft lives on. Never fails. */
export const followDraftSavedElsewhere = async (
  mailbox: MailboxContext,
  former: EmailRow,
): Promise<boolean> => {
  const isCurrent = captureAccountCacheLease(mailbox, former.accountId)
  try {
    const present = await readPresentMessage(mailbox, former)
    if (!isCurrent()) return false
    // What the user has written meanwhile is on its way, and keeps the draft alive.
    if (await mailbox.storage?.isDraftBeingEdited(former.id)) return true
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

/** Returns null also when the text of the message cannot be read. */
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
