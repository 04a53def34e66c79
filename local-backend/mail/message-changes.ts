// Carries out the actions of the mail API on a message, in the way of its provider.

import { GMAIL_SYNTHETIC_ARCHIVE_ID, isGmailUserLabel } from '#shared/mail/folder-ids.ts'
import { type Answer, ok, Refusal } from '../answers.ts'
import type { SampleMessage } from '../sample/records.ts'
import type { Mailbox } from './mailbox.ts'

/** Changes a message and returns it. Undefined when it was deleted for good. */
export type MessageChange = (message: SampleMessage, mailbox: Mailbox) => SampleMessage | undefined

/** Labels that exclude each other on a Gmail message. */
const GMAIL_PLACES: readonly string[] = ['INBOX', 'SPAM', 'TRASH']

export const setRead =
  (isRead: boolean): MessageChange =>
  ({ id }, mailbox) =>
    mailbox.update(id, { unread: !isRead })

export const setStarred =
  (starred: boolean): MessageChange =>
  ({ id }, mailbox) =>
    mailbox.update(id, { starred })

/** Moves a message to a folder, given by its id or by a common name such as "inbox". */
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

/**
 * Moves a message to a folder that the user has chosen. Unlike restoring from spam or trash, this removes
 * Gmail's other labels, also for a move to the inbox.
 */
export const moveByUser =
  (asked: string): MessageChange =>
  (message, mailbox) => {
    const isHidden = ['SPAM', 'TRASH'].includes(mailbox.findFolder(asked)?.id ?? '')
    if (mailbox.provider !== 'gmail' || isHidden) return moveTo(asked)(message, mailbox)
    const folderIds = message.folderIds.filter(label => !isGmailUserLabel(label))
    return moveTo(asked)({ ...message, folderIds }, mailbox)
  }

/**
 * Archives a message. At Gmail this only removes it from the inbox, so messages in spam and trash stay there.
 */
export const archive: MessageChange = (message, mailbox) =>
  mailbox.provider === 'gmail'
    ? mailbox.update(message.id, { folderIds: message.folderIds.filter(label => label !== 'INBOX') })
    : moveTo('archive')(message, mailbox)

/** Deletes a message that is already in the trash, and moves any other there. */
export const deleteOrTrash: MessageChange = (message, mailbox) => {
  if (!message.folderIds.includes(mailbox.folderId('trash'))) return moveTo('trash')(message, mailbox)
  mailbox.remove(message.id)
  return undefined
}

/** Makes a change, and answers with the times before and after it. */
export const timedChange = (change: () => object | undefined): Answer => {
  const startedAt = new Date()
  return ok({ ...change(), provider_request_started_at: startedAt, accepted_at: new Date() })
}

/**
 * Returns the labels of a Gmail message after a move. In spam and trash it has no other label, and gets its
 * labels back when it returns to the inbox. A move to one of the user's labels replaces the others.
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
