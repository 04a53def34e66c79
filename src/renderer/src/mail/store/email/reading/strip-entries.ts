// The rules of the attachment strip, which lists the files of all messages of a conversation.

import type { EmailAttachment, EmailRow } from '#shared/types/email.ts'
import { isListablePart, threadEntryDedupeKey } from '../../../thread-files.ts'
import type { ThreadAttachmentEntry } from '../state.ts'

type Entries = readonly ThreadAttachmentEntry[]

/** Whether an attachment can be opened or downloaded. */
export const hasProviderId = ({ id }: EmailAttachment): boolean => Boolean(id)

export const hasOpenableAttachment = (member: EmailRow | undefined): boolean =>
  member?.attachments?.some(hasProviderId) ?? false

export const sortNewestFirst = (members: Iterable<EmailRow>): readonly EmailRow[] =>
  [...members].sort((one, other) => timeOf(other) - timeOf(one))

const timeOf = ({ date }: EmailRow): number => Date.parse(date) || 0

/** Lists each file once, at the newest message that has it, and prefers a copy that can be opened. */
export const collectThreadAttachments = (members: Iterable<EmailRow>): Entries => {
  const entries = new Map<string, ThreadAttachmentEntry>()
  for (const member of sortNewestFirst(members)) {
    const { id, messageId: rfcMessageId, accountId, from, date, attachments } = member
    if (!accountId) continue
    for (const attachment of attachments?.filter(isListablePart) ?? []) {
      const key = threadEntryDedupeKey(attachment)
      const listed = entries.get(key)?.attachment
      if (listed && (hasProviderId(listed) || !hasProviderId(attachment))) continue
      const sent = { from: from ?? null, date: date || null }
      entries.set(key, { attachment, messageId: id, rfcMessageId, accountId, ...sent })
    }
  }
  return [...entries.values()]
}

/** Finds an entry again after its message was read again, which can change its key. Null rather than a guess. */
export const recoverThreadEntry = (
  entries: Entries,
  wanted: ThreadAttachmentEntry,
): ThreadAttachmentEntry | null => {
  const messageEntries = entries.filter(({ messageId }) => messageId === wanted.messageId)
  const key = threadEntryDedupeKey(wanted.attachment)
  const same = messageEntries.find(({ attachment }) => threadEntryDedupeKey(attachment) === key)
  if (same && hasProviderId(same.attachment)) return same

  const { filename, size } = wanted.attachment
  const contentId = wanted.attachment.contentId?.trim()
  const [only, another] = messageEntries.filter(
    ({ attachment }) =>
      attachment.filename === filename &&
      attachment.size === size &&
      (!contentId || attachment.contentId?.trim() === contentId),
  )
  return only && !another ? only : null
}
