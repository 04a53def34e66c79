// Reads and changes whether the inbox has the same tabs for all providers. The server keeps the setting; the lists
// follow its last answer.

import type { UnifiedCategorySettings } from '#shared/types/category-settings.ts'
import { captureSessionLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'

export const getUnifiedCategorySettings = async (
  mailbox: MailboxContext,
): Promise<UnifiedCategorySettings> => {
  // No list would follow the answer, and a window that has got one does not ask again.
  if (mailbox.userId === null) throw new Error('mailbox_not_open')
  const { unifiedCategoriesEnabled: wasEnabled } = mailbox
  // The user may have changed the setting since the server was asked.
  const isLatest = () => mailbox.unifiedCategoriesEnabled === wasEnabled
  return adoptAnswer(mailbox, mailbox.api.getUnifiedCategorySettings(), isLatest)
}

export const updateUnifiedCategorySettings = (
  mailbox: MailboxContext,
  change: Partial<UnifiedCategorySettings>,
): Promise<UnifiedCategorySettings> => adoptAnswer(mailbox, mailbox.api.updateUnifiedCategorySettings(change))

const adoptAnswer = async (
  mailbox: MailboxContext,
  answer: Promise<UnifiedCategorySettings>,
  isLatest = () => true,
): Promise<UnifiedCategorySettings> => {
  const isSameSession = captureSessionLease(mailbox)
  const settings = await answer
  if (isSameSession() && isLatest()) mailbox.unifiedCategoriesEnabled = settings.enabled
  return settings
}
