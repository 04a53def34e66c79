// All files and pictures of one message together have a limit. A file that does not fit is refused, the others go in.

import { formatBytes } from '#renderer/core/byte-size.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { MAX_TOTAL_ATTACHMENT_BYTES } from '#shared/mail/limits.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'

export const createSizeLimit = (held: readonly ComposeAttachmentRef[]) => {
  let total = held.reduce((sum, { size }) => sum + (size || 0), 0)
  const refusals: string[] = []
  return {
    /** What the user reads about the files that did not fit. */
    refusals: refusals as readonly string[],

    /** True for a file of unknown size. */
    admit({ filename, size }: Pick<ComposeAttachmentRef, 'filename' | 'size'>): boolean {
      if (size > 0 && total + size > MAX_TOTAL_ATTACHMENT_BYTES) {
        const limit = formatBytes(MAX_TOTAL_ATTACHMENT_BYTES)
        refusals.push(i18n.global.t('compose.totalTooLarge', { name: filename, size: limit }))
        return false
      }
      total += size || 0
      return true
    },
  }
}
