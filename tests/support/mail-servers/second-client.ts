// Another mail program that changes a mailbox at random, and lists what the server then has.

import type { ImapFlow } from 'imapflow'
import { isInFolder, type Mailbox } from '#local-backend/mail/mailbox.ts'
import { moveTo } from '#local-backend/mail/message-changes.ts'
import { messageRef } from '#main/mail-api/direct/message-ref.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'
import type { SeededRandom } from '../seeded-random.ts'
import { plainMessage } from './open-imap.ts'

/**
 * A snapshot from `list`. `unread` and `starred` hold the state at that moment, and the toggles
 * compute the new state from them, not from the server. Toggling the same object twice therefore
 * sets the same state twice.
 */
export type HeldMessage = Readonly<{
  id: string
  folderId: string
  dateMs: number
  unread: boolean
  starred: boolean
}>

/**
 * Lets the same random actions run against the backend's mailbox and against an IMAP server. The
 * changes return `unknown` because some clients act at once and others return a promise, so a
 * caller has to await the result in both cases. A message passed to a change should come from
 * `list` of the same client.
 */
export type SecondClient = Readonly<{
  accountId: string
  /** The folders in which it works, the inbox first. */
  folderIds: readonly string[]
  list(folderId: string): Promise<readonly HeldMessage[]>
  deliver(folderId: string): unknown
  toggleRead(message: HeldMessage): unknown
  toggleStar(message: HeldMessage): unknown
  move(message: HeldMessage, folderId: string): unknown
  remove(message: HeldMessage): unknown
}>

/** Delivers, reads, moves or deletes one message. Deliveries are more frequent than deletions, so the folders grow. */
export const actAtRandom = async (client: SecondClient, random: SeededRandom): Promise<unknown> => {
  const folderId = random.pick(client.folderIds)
  // Listed anew before each action, so the pick comes from the present state. For the IMAP client
  // this call also records the UIDs that the change looks up.
  const messages = await client.list(folderId)
  // An empty folder has nothing to pick, so it gets a delivery. Otherwise the chances apply one
  // after the other: 35% deliver, 0.65 × 0.35 ≈ 23% toggle read, 0.65 × 0.65 × 0.35 ≈ 15% remove,
  // and the remaining 27% or so move.
  if (messages.length === 0 || random.chance(0.35)) return client.deliver(folderId)
  const message = random.pick(messages)
  if (random.chance(0.35)) return client.toggleRead(message)
  if (random.chance(0.35)) return client.remove(message)
  // The present folder is left out, so a move always changes the folder. This needs a client with
  // at least two folders.
  return client.move(message, random.pick(client.folderIds.filter(other => other !== folderId)))
}

/** At Gmail, mail that comes into the inbox also gets a label. */
export const createBackendClient = (mailbox: Mailbox): SecondClient => {
  const inbox = mailbox.folderId('inbox')
  const isGmail = mailbox.provider === 'gmail'
  const label = { id: 'Label_work', name: 'Work', wellKnownName: null, parentId: null }
  // Added before any listing, because `list` throws for a folder that the mailbox can't find.
  if (isGmail) mailbox.addFolder(label)
  const others = isGmail ? [label.id, GMAIL_SYNTHETIC_ARCHIVE_ID] : [mailbox.folderId('archive')]
  return {
    accountId: mailbox.accountId,
    folderIds: [inbox, ...others, mailbox.folderId('trash')],
    async list(folderId) {
      const folder = mailbox.findFolder(folderId)
      if (!folder) throw new Error(`No folder ${folderId}`)
      return mailbox.messages
        .filter(message => isInFolder(message, folder))
        .map(({ id, date, unread, starred }) => ({ id, folderId, dateMs: date, unread, starred }))
    },
    deliver(folderId) {
      // At Gmail, a delivery to the inbox or to the synthetic archive gets the inbox and
      // `Label_work`, while one to `Label_work` or the trash gets that folder alone. Other
      // providers use just the given folder.
      const labels =
        folderId === inbox || folderId === GMAIL_SYNTHETIC_ARCHIVE_ID ? [inbox, label.id] : [folderId]
      mailbox.deliver({ folderIds: isGmail ? labels : [folderId] })
    },
    toggleRead: ({ id, unread }) => mailbox.update(id, { unread: !unread }),
    toggleStar: ({ id, starred }) => mailbox.update(id, { starred: !starred }),
    move({ id }, folderId) {
      // Looked up again by id, because the listed object is only a copy of some fields. If the
      // message is gone by now, the move does nothing.
      const message = mailbox.find(id)
      if (message) moveTo(folderId)(message, mailbox)
    },
    remove: ({ id }) => mailbox.remove(id),
  }
}

export const createImapClient = (accountId: string, imap: ImapFlow): SecondClient => {
  // Maps the ids that `list` returns to UIDs, which the IMAP commands need. Only `list` fills it,
  // so a message must have been listed by this client before it can be changed.
  const uids = new Map<string, string>()
  const uidOf = ({ id }: HeldMessage) => uids.get(id) ?? ''
  // Makes ImapFlow read the numbers as UIDs. Without it they would be sequence numbers, which
  // shift when a message is deleted.
  const BY_UID = { uid: true }
  const setFlag = (message: HeldMessage, flag: string, isSet: boolean) =>
    imap[isSet ? 'messageFlagsAdd' : 'messageFlagsRemove'](uidOf(message), [flag], BY_UID)
  let deliveries = 0
  // Call `list` for a folder before each change, because it leaves that folder open.
  return {
    accountId,
    folderIds: ['INBOX', 'Junk', 'Trash'],
    async list(folderId) {
      const { exists, uidValidity } = await imap.mailboxOpen(folderId)
      // In an empty folder the range `1:*` names no message, so the fetch is skipped.
      const messages = exists > 0 ? await imap.fetchAll('1:*', { flags: true, internalDate: true }) : []
      // A message without flags counts as unread and not starred, and one without a date gets 0,
      // the start of 1970.
      return messages.map(({ uid, flags = new Set(), internalDate = 0 }) => {
        const id = messageRef(accountId, folderId, Number(uidValidity), uid)
        uids.set(id, String(uid))
        const dateMs = new Date(internalDate).getTime()
        return { id, folderId, dateMs, unread: !flags.has('\\Seen'), starred: flags.has('\\Flagged') }
      })
    },
    // The counter gives each delivery of this client its own subject, from `Delivery 1` on.
    deliver: folderId => imap.append(folderId, plainMessage(`Delivery ${++deliveries}`)),
    // `\Seen` means the opposite of `unread`, so the old value of `unread` is already the new
    // value of the flag: an unread message gets the flag, a read one loses it. `\Flagged` has the
    // same sense as `starred`, hence the negation below.
    toggleRead: message => setFlag(message, '\\Seen', message.unread),
    toggleStar: message => setFlag(message, '\\Flagged', !message.starred),
    move: (message, folderId) => imap.messageMove(uidOf(message), folderId, BY_UID),
    remove: message => imap.messageDelete(uidOf(message), BY_UID),
  }
}
