// The files of a message that is answered or forwarded. The server copies those of a forward, and the pictures of a quoted
// text, out of that message. The device can have its text alone, or lack the ids by which the server knows them.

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

/** Without an answer in time the composer says what cannot go along. */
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
