// Limits the size of all files and pictures of a message together, and the number of files that an IMAP account sends.
// What does not fit is refused, the others are added.

import { formatBytes } from '#renderer/core/byte-size.ts'
import { getNumberFormat, i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { MAX_IMAP_ATTACHMENTS, MAX_TOTAL_ATTACHMENT_BYTES } from '#shared/mail/limits.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'

type AddedFile = Pick<ComposeAttachmentRef, 'filename' | 'size' | 'isInline'>

export const createSizeLimit = (
  held: readonly ComposeAttachmentRef[],
  senderAccountId: string | null | undefined,
) => {
  let total = held.reduce((sum, { size }) => sum + (size || 0), 0)
  let fileCount = held.filter(({ isInline }) => !isInline).length
  const maxFileCount = isImapAccountId(senderAccountId) ? MAX_IMAP_ATTACHMENTS : Infinity
  const refusals = new Set<string>()
  return {
    /** What the user reads about the files that did not fit. */
    refusals: refusals as ReadonlySet<string>,

    /** Whether this file still fits, and if so, counts it. A file of unknown size always does. */
    admit({ filename, size, isInline }: AddedFile): boolean {
      const { t } = i18n.global
      if (size > 0 && total + size > MAX_TOTAL_ATTACHMENT_BYTES) {
        const limit = formatBytes(MAX_TOTAL_ATTACHMENT_BYTES)
        refusals.add(t('compose.totalTooLarge', { name: filename, size: limit }))
        return false
      }
      if (!isInline && fileCount >= maxFileCount) {
        const limit = getNumberFormat(uiLocale()).format(maxFileCount)
        refusals.add(t('agent.composer.tooManyFiles', { limit }))
        return false
      }
      total += size || 0
      if (!isInline) fileCount += 1
      return true
    },
  }
}
