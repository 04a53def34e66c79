// Everything that the backend itself reads or writes on the real server of an IMAP mailbox.

import type { ImapFlow } from 'imapflow'
import { identityInFolder } from '#main/mail-api/direct/message-ref.ts'
import { Refusal } from '../../answers.ts'
import type { UserStore } from '../../store/user-store.ts'
import { credentialsOf, type ImapAccount, imapAccounts } from './imap-accounts.ts'

export type InboxHead = Readonly<{ uidvalidity: number; lastUid: number }>

/** How many of the newest messages are searched for one that has just been added. */
const NEWEST_MESSAGES = 100

export const readInboxHead = (store: UserStore, account: ImapAccount): Promise<InboxHead> =>
  onMailServer(store, account, async client => {
    const { uidValidity, uidNext } = await client.mailboxOpen('INBOX', { readOnly: true })
    return { uidvalidity: Number(uidValidity), lastUid: uidNext - 1 }
  })

/**
 * Reads a header of a message, including its name. Empty when the message has no such header, undefined when
 * there is no such message.
 */
export const readHeader = (store: UserStore, account: ImapAccount, emailId: string, name: string) =>
  onMailServer(store, account, async (client): Promise<string | undefined> => {
    for (const { path } of await client.list()) {
      const identity = identityInFolder(account.accountId, path, emailId)
      if (!identity) continue
      const { uidValidity } = await client.mailboxOpen(path, { readOnly: true })
      if (Number(uidValidity) !== identity.validity) return undefined
      const message = await client.fetchOne(String(identity.uid), { headers: [name] }, { uid: true })
      return message ? (message.headers?.toString() ?? '') : undefined
    }
    return undefined
  })

/** Adds a message to the inbox as new mail. Repeated calls add it only once. */
export const appendToInbox = (store: UserStore, account: ImapAccount, raw: Buffer, messageId: string) =>
  onMailServer(store, account, async client => {
    const { exists } = await client.mailboxOpen('INBOX')
    // This compares the newest messages, because some servers answer a search with all mail.
    const range = `${Math.max(1, exists - NEWEST_MESSAGES + 1)}:*`
    const newest = exists > 0 ? await client.fetchAll(range, { envelope: true }) : []
    if (newest.some(({ envelope }) => envelope?.messageId === messageId)) return
    if (!(await client.append('INBOX', raw))) throw new Error('The mail server has refused the message')
  })

export const holdsMessage = (store: UserStore, account: ImapAccount, folder: string, messageId: string) =>
  onMailServer(store, account, async client => {
    const { findByMessageId } = await import('#main/mail-api/direct/imap/find-by-message-id.ts')
    await client.mailboxOpen(folder, { readOnly: true })
    return (await findByMessageId(client, credentialsOf(account, ''), messageId)).length > 0
  })

/** Runs `work` on a connection to the account's server. Throws a 503 when the server cannot be reached. */
const onMailServer = async <Result>(
  store: UserStore,
  account: ImapAccount,
  work: (client: ImapFlow) => Promise<Result>,
): Promise<Result> => {
  const unavailable = new Refusal(503, 'provider_unavailable', 'The mail server could not be asked')
  const password = store.of(imapAccounts).passwordOf(account.accountId)
  if (!password) throw unavailable
  const { ImapFlow } = await import('imapflow')
  const { clientOptionsOf } = await import('#main/mail-api/direct/imap/imap-connect.ts')
  const client = new ImapFlow(clientOptionsOf({ ...account, password }))
  client.on('error', () => client.close())
  try {
    await client.connect()
    return await work(client)
  } catch {
    throw unavailable
  } finally {
    client.close()
  }
}
