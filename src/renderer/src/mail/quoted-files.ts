// Completes the files of a message that is answered or forwarded. The server copies a forward's files, and the
// pictures of a quoted text, out of that message, by their ids. This device may have the text alone, or files without
// these ids.

import { promiseTimeout } from '@vueuse/core'
import { getLogger } from '#renderer/core/logger.ts'
import { extractReferencedCids } from '#shared/mail/attachment-url.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { ComposerMode } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { deriveGroupReadParams } from './group-read.ts'
import type { MailFacade } from './mail-facade.ts'

export const MAX_WAIT_FOR_FILES_MS = 3000

const log = getLogger('Mail')

export const lacksFiles = (
  { attachments, hasAttachments, htmlBody }: EmailRow,
  mode: Exclude<ComposerMode, 'draft'>,
): boolean => {
  const hasPictures = extractReferencedCids(htmlBody).size > 0
  if (mode !== 'forward' && !hasPictures) return false
  if (attachments?.length) return attachments.some(({ id }) => !id)
  return hasAttachments === true || (hasPictures && !attachments)
}

/**
 * Reads the message's files from its server. Without an answer in time the message is returned as it is, and the
 * composer says which files cannot be sent with it.
 */
export const readFilesOf = async (
  origin: EmailRow,
  mail: Pick<MailFacade, 'readEmail'>,
  group = deriveGroupReadParams(origin),
): Promise<EmailRow> => {
  const reading = mail.readEmail({
    emailId: origin.id,
    accountId: origin.accountId,
    folderId: origin.folderId || origin.folders?.[0],
    ...group,
    forceRemote: true,
    skipSilentRefresh: true,
  })
  try {
    const whole = await Promise.race([reading, promiseTimeout(MAX_WAIT_FOR_FILES_MS)])
    const attachments = whole?.attachments
    return attachments ? { ...origin, attachments, hasAttachments: attachments.length > 0 } : origin
  } catch (error) {
    log.warn(`[Mail] files of the quoted message not read reason:${messageOf(error)}`)
    return origin
  }
}
