// Opens the queue service with one account of a provider, and the same functions for all three providers. Messages are
// named by their subjects, because an IMAP message changes its id when it moves.

import type { ProviderKind } from '#shared/mail/account-ids.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID, isGmailUserLabel } from '#shared/mail/folder-ids.ts'
import { plainMessage } from '../mail-servers/open-imap.ts'
import { openImapOpsMail, openOpsMail } from './open-ops-mail.ts'

/**
 * The common form for both sides, cache and server, so that a test can compare them directly.
 */
export type MessageState = Readonly<{ folders: readonly string[]; unread: boolean; starred: boolean }>

/**
 * Both openers return the same set of members, so the functions below need no case for the
 * provider. A new member that tests use for all providers has to be added to both.
 */
export const openProviderMail = async (provider: ProviderKind) => {
  const opened = await (provider === 'imap' ? openOnDovecot() : openOnBackend(provider))
  const { accountId, storage, query } = opened
  // Looks the id up anew at each call, since a move may have changed it. Takes the first match, so
  // a test should give each message of the account its own subject.
  const cachedIdOf = (subject: string) =>
    query('SELECT id FROM emails WHERE account_id = ? AND subject = ?', accountId, subject).map(String)[0]

  return {
    ...opened,

    /** Returns what an action needs to know about a cached message. */
    async find(subject: string) {
      // A row without a thread id is refused like a missing one, because the actions need both
      // ids.
      const row = await storage.getEmail(cachedIdOf(subject) ?? '')
      if (!row?.threadId) throw new Error(`"${subject}" is not in the cache`)
      return { accountId, emailId: row.id, threadId: row.threadId }
    },

    /** Returns the message as the folder's list shows it, or null if it is not listed there. */
    async shownIn(folderId: string, subject: string) {
      // Reads the list with the waiting changes applied, unlike `inCache`. A message after the
      // first 500 counts as not listed.
      const { emails } = await storage.getEmailsForFolder(accountId, folderId, { limit: 500 })
      const row = emails.find(email => email.subject === subject)
      return row ? { unread: row.unread, starred: row.isStarred } : null
    },

    /**
     * Returns the cached message without waiting changes, and without Gmail's archive and stars, which are no labels on
     * the backend.
     */
    inCache(subject: string): MessageState | null {
      const id = cachedIdOf(subject)
      if (!id) return null
      // A placeholder cannot stand for a column name, so the name is put into the text. Only the
      // two fixed names below are passed.
      const isSet = (column: string) => query(`SELECT ${column} FROM emails WHERE id = ?`, id)[0] === 1
      const folders = query('SELECT folder_id FROM email_folders WHERE email_id = ? ORDER BY 1', id)
        .map(String)
        .filter(folderId => folderId !== GMAIL_SYNTHETIC_ARCHIVE_ID && folderId !== 'STARRED')
      return { folders, unread: isSet('unread'), starred: isSet('is_starred') }
    },
  }
}

const openOnBackend = async (provider: 'gmail' | 'outlook') => {
  const opened = await openOpsMail()
  const box = opened.mail.of(provider)
  return {
    ...opened,
    accountId: box.accountId,
    folders: {
      inbox: box.folderId('inbox'),
      spam: box.folderId('spam'),
      trash: box.folderId('trash'),
      /** Gmail has no such folder. */
      archive: provider === 'gmail' ? undefined : box.folderId('archive'),
      other: box.folders.find(({ id }) => isGmailUserLabel(id))?.id ?? box.folderId('archive'),
    },
    deliver: async (subject: string, folderId: string, date = Date.now()): Promise<void> =>
      void box.deliver({ subject, folderIds: [folderId], date }),
    async moveOnServer(subject: string, folderId: string): Promise<void> {
      // An unknown subject changes nothing. For a known one, the new folder replaces all the
      // folders it had.
      const message = box.messages.find(other => other.subject === subject)
      if (message) box.update(message.id, { folderIds: [folderId] })
    },
    // Async only to match the IMAP version, which has to ask the server.
    async onServer(subject: string): Promise<MessageState | null> {
      const message = box.messages.find(other => other.subject === subject)
      return message ? { folders: message.folderIds, unread: message.unread, starred: message.starred } : null
    },
  }
}

/**
 * Acts on the server through a second connection, so the queue service sees these changes as made
 * by another mail program.
 */
const openOnDovecot = async () => {
  const opened = await openImapOpsMail()
  const client = await opened.connectOtherClient()
  const folders = { inbox: 'INBOX', spam: 'Junk', trash: 'Trash', archive: 'Archive', other: 'Archive' }
  return {
    ...opened,
    folders,
    async deliver(subject: string, folderId: string, date = Date.now()): Promise<void> {
      // A new Message-ID for each delivery keeps messages apart. The date is given twice: in the
      // header, and as the time at which the server received the message.
      const headers = `Message-ID: <${crypto.randomUUID()}@mail.test>\r\nDate: ${new Date(date).toUTCString()}\r\n`
      await client.append(folderId, headers + plainMessage(subject), [], new Date(date))
    },
    async moveOnServer(subject: string, folderId: string): Promise<void> {
      // A move works on the opened mailbox, so only messages in the inbox can be moved. The
      // server's search finds subjects that contain the text: "Note 1" would also move "Note 10".
      await client.mailboxOpen(folders.inbox)
      await client.messageMove({ subject }, folderId)
      await client.mailboxClose()
    },
    async onServer(subject: string): Promise<MessageState | null> {
      const copies: { folder: string; flags: ReadonlySet<string> }[] = []
      // "Archive" stands under two keys. The set leaves four folders of the five entries, so a
      // message there is not counted twice.
      for (const folder of new Set(Object.values(folders))) {
        const { exists } = await client.mailboxOpen(folder, { readOnly: true })
        // An empty mailbox has no message that the range could name, so nothing is fetched from
        // it.
        const messages = exists ? await client.fetchAll('1:*', { envelope: true, flags: true }) : []
        await client.mailboxClose()
        for (const { envelope, flags = new Set<string>() } of messages)
          if (envelope?.subject === subject) copies.push({ folder, flags })
      }
      // The flags come from the first copy in the order of `folders`. With copies in INBOX and
      // Archive, both are listed, and INBOX decides about unread and starred.
      const [first] = copies
      if (!first) return null
      return {
        folders: copies.map(({ folder }) => folder),
        unread: !first.flags.has('\\Seen'),
        starred: first.flags.has('\\Flagged'),
      }
    },
  }
}
