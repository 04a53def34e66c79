import { randomBytes, randomUUID } from 'node:crypto'
import type { SampleMessage } from '../../sample/records.ts'
import type { Mailbox } from '../mailbox.ts'

export const isDraft = ({ folderIds }: SampleMessage, mailbox: Mailbox): boolean =>
  folderIds.includes(mailbox.folderId('drafts'))

/** At Gmail a draft has an id of its own, which outlives the ids of its message. */
export const draftIdOf = (message: SampleMessage, { provider }: Mailbox): string =>
  message.draft?.id ?? (provider === 'gmail' ? `r${message.id}` : message.id)

export const findDraft = (
  mailbox: Mailbox,
  draftId?: string,
  emailId?: string,
): SampleMessage | undefined => {
  const drafts = mailbox.messages.filter(message => isDraft(message, mailbox))
  return (
    drafts.find(draft => draftIdOf(draft, mailbox) === draftId) ?? drafts.find(({ id }) => id === emailId)
  )
}

/** Replaces the earlier version whole. At Gmail that is another message, whose files have other ids. */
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
