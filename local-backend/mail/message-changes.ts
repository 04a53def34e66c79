// What the actions of the mail API do to a message, at each provider in its own way.

import { GMAIL_SYNTHETIC_ARCHIVE_ID, isGmailUserLabel } from '#shared/mail/folder-ids.ts'
import { type Answer, ok, Refusal } from '../answers.ts'
import type { SampleMessage } from '../sample/records.ts'
import type { Mailbox } from './mailbox.ts'

/** Gives the message as it then is; nothing when it is gone for good. */
export type MessageChange = (message: SampleMessage, mailbox: Mailbox) => SampleMessage | undefined

/** Labels of which a Gmail message has one at most. */
const GMAIL_PLACES: readonly string[] = ['INBOX', 'SPAM', 'TRASH']

export const setRead =
  (isRead: boolean): MessageChange =>
  ({ id }, mailbox) =>
    mailbox.update(id, { unread: !isRead })

export const setStarred =
  (starred: boolean): MessageChange =>
  ({ id }, mailbox) =>
    mailbox.update(id, { starred })

/** Takes the id of a folder, or a name that folders of every account have. */
export const moveTo =
  (asked: string): MessageChange =>
  (message, mailbox) => {
    const folder = mailbox.findFolder(asked)
    if (!folder || folder.wellKnownName === 'starred')
      throw new Refusal(400, 'invalid_folder_id', 'No folder of this mailbox takes mail under that id')
    const folderIds =
      mailbox.provider === 'gmail' ? labelsAfterMove(mailbox, message, folder.id) : [folder.id]
    return mailbox.update(message.id, { folderIds })
  }

/** A move that the user has chosen. Unlike a return from spam or trash, it takes Gmail's labels off, also for the inbox. */
export const fileInto =
  (asked: string): MessageChange =>
  (message, mailbox) => {
    const isHidden = ['SPAM', 'TRASH'].includes(mailbox.findFolder(asked)?.id ?? '')
    if (mailbox.provider !== 'gmail' || isHidden) return moveTo(asked)(message, mailbox)
    const folderIds = message.folderIds.filter(label => !isGmailUserLabel(label))
    return moveTo(asked)({ ...message, folderIds }, mailbox)
  }

/** At Gmail this only takes the message out of the inbox: spam and trash stay where they are. */
export const archive: MessageChange = (message, mailbox) =>
  mailbox.provider === 'gmail'
    ? mailbox.update(message.id, { folderIds: message.folderIds.filter(label => label !== 'INBOX') })
    : moveTo('archive')(message, mailbox)

/** Removes what lies in the trash already, and moves everything else there. */
export const deleteOrTrash: MessageChange = (message, mailbox) => {
  if (!message.folderIds.includes(mailbox.folderId('trash'))) return moveTo('trash')(message, mailbox)
  mailbox.remove(message.id)
  return undefined
}

/** A success with the times between which the change was made. */
export const timedChange = (change: () => object | undefined): Answer => {
  const startedAt = new Date()
  return ok({ ...change(), provider_request_started_at: startedAt, accepted_at: new Date() })
}

/**
 * Spam and trash show under no other label, and a message that returns to the inbox has its labels again. A move into a
 * label replaces the user's others.
 */
const labelsAfterMove = (
  { hiddenLabels }: Mailbox,
  { id, folderIds }: SampleMessage,
  label: string,
): readonly string[] => {
  const labels = [...folderIds, ...(hiddenLabels.get(id) ?? [])]
  hiddenLabels.delete(id)
  if (label === 'SPAM' || label === 'TRASH') {
    hiddenLabels.set(
      id,
      labels.filter(other => !GMAIL_PLACES.includes(other)),
    )
    return [label]
  }
  const isReplaced = (other: string) =>
    GMAIL_PLACES.includes(other) || (isGmailUserLabel(label) && isGmailUserLabel(other))
  const kept = labels.filter(other => other === label || !isReplaced(other))
  return label === GMAIL_SYNTHETIC_ARCHIVE_ID || kept.includes(label) ? kept : [...kept, label]
}
