import { randomBytes, randomUUID } from 'node:crypto'
import type { SampleMessage } from '../../sample/records.ts'
import type { Mailbox } from '../mailbox.ts'

export const isDraft = ({ folderIds }: SampleMessage, mailbox: Mailbox): boolean =>
  folderIds.includes(mailbox.folderId('drafts'))

/** Returns the id of a draft. At Gmail it stays the same when the draft's message gets a new id. */
export const draftIdOf = (message: SampleMessage, { provider }: Mailbox): string =>
  message.draft?.id ?? (provider === 'gmail' ? `r${message.id}` : message.id)

/** Finds a draft by its ids. At Gmail it keeps them in trash and spam, where it goes with its conversation. */
export const findDraft = (
  mailbox: Mailbox,
  draftId?: string,
  emailId?: string,
): SampleMessage | undefined => {
  const isHiddenDraft = ({ id }: SampleMessage) =>
    mailbox.hiddenLabels.get(id)?.includes(mailbox.folderId('drafts'))
  const drafts = mailbox.messages.filter(message => isDraft(message, mailbox) || isHiddenDraft(message))
  return (
    drafts.find(draft => draftIdOf(draft, mailbox) === draftId) ?? drafts.find(({ id }) => id === emailId)
  )
}

/**
 * Saves a draft in place of its earlier version. At Gmail it becomes a new message, and its files get new
 * ids.
 */
export const saveDraft = (
  mailbox: Mailbox,
  content: Partial<SampleMessage>,
  earlier?: SampleMessage,
): SampleMessage => {
  const keepsId = earlier && mailbox.provider !== 'gmail'
  if (earlier && !keepsId) mailbox.remove(earlier.id)
  return mailbox.deliver({
    ...content,
    ...(keepsId && { id: earlier.id, messageId: earlier.messageId }),
    ...(content.attachments &&
      !keepsId && {
        attachments: content.attachments.map(file => ({ ...file, id: randomBytes(8).toString('hex') })),
      }),
    folderIds: [mailbox.folderId('drafts')],
    unread: false,
    draft: { id: earlier && draftIdOf(earlier, mailbox), revision: randomUUID() },
  })
}
