// Gives direct access to the servers of the three mailboxes, independent of the application.

import { simpleParser } from 'mailparser'
import { isInFolder, type Mailbox } from '#local-backend/mail/mailbox.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import type { World } from '../world.ts'

/**
 * The beginning of all subjects of the scenario. Each subject is used once, so that it identifies a message
 * in any folder.
 */
const MARK = 'Soak'

export const PLACES = ['inbox', 'archive', 'trash', 'drafts', 'sent'] as const
export type Place = (typeof PLACES)[number]

/** A message in one folder. A message in two folders is listed twice. */
export type FiledMessage = Readonly<{
  subject: string
  place: Place
  unread: boolean
  starred: boolean
  text: string
}>

export type Desk = Readonly<{
  name: string
  accountId: string
  folderIds: Readonly<Record<Place, string>>
  /** Whether drafts are also stored on the server. */
  uploadsDrafts: boolean
  /** Adds a message to the inbox and returns its subject. */
  deliver(): Promise<string>
  readServer(): Promise<readonly FiledMessage[]>
  /** Lists the mail that has been sent. */
  listSent(): Promise<readonly Pick<FiledMessage, 'subject' | 'text'>[]>
}>

export const isOfScenario = ({ subject }: Readonly<{ subject: string }>): boolean => subject.startsWith(MARK)

let subjectCount = 0
export const createSubject = (what: string): string => `${MARK} ${what} ${++subjectCount}`

export const openDesks = ({ servers, clients }: World): readonly Desk[] => [
  openBackendDesk(servers.gmail),
  openBackendDesk(servers.outlook),
  openImapDesk(servers, clients.imap.accountId),
]

const openBackendDesk = (mailbox: Mailbox): Desk => {
  const folders = PLACES.map(place => {
    const folder = mailbox.findFolder(place)
    if (!folder) throw new Error(`${mailbox.accountId} has no folder for ${place}`)
    return { place, folder }
  })
  const readServer = async () =>
    mailbox.messages.filter(isOfScenario).flatMap(message =>
      folders
        .filter(({ folder }) => isInFolder(message, folder))
        .map(({ place }) => {
          const { subject, unread, starred, written } = message
          return { subject, place, unread, starred, text: written?.html ?? written?.text ?? '' }
        }),
    )
  return {
    name: mailbox.provider,
    accountId: mailbox.accountId,
    folderIds: Object.fromEntries(
      folders.map(({ place, folder }) => [place, folder.id]),
    ) as Desk['folderIds'],
    uploadsDrafts: true,
    deliver: async () => mailbox.deliver({ subject: createSubject(`mail at ${mailbox.provider}`) }).subject,
    readServer,
    listSent: async () => (await readServer()).filter(({ place }) => place === 'sent'),
  }
}

const openImapDesk = ({ imap, receivedMails }: World['servers'], accountId: string): Desk => {
  const folderIds = { inbox: 'INBOX', archive: 'Archive', trash: 'Trash', drafts: 'Drafts', sent: 'Sent' }
  const readFolder = async (place: Place): Promise<readonly FiledMessage[]> => {
    const { exists } = await imap.mailboxOpen(folderIds[place])
    const messages =
      exists > 0 ? await imap.fetchAll('1:*', { flags: true, envelope: true, source: true }) : []
    const filed = messages.map(async ({ flags = new Set(), envelope, source }) => {
      const subject = envelope?.subject ?? ''
      const text = isOfScenario({ subject }) && source ? await readText(source) : ''
      return { subject, place, unread: !flags.has('\\Seen'), starred: flags.has('\\Flagged'), text }
    })
    return (await Promise.all(filed)).filter(isOfScenario)
  }
  return {
    name: 'imap',
    accountId,
    folderIds,
    uploadsDrafts: false,
    async deliver() {
      const subject = createSubject('mail at imap')
      await imap.append('INBOX', plainMessage(subject))
      return subject
    },
    async readServer() {
      const messages: FiledMessage[] = []
      // The folders are read one by one, because a connection can only have one open.
      for (const place of PLACES) messages.push(...(await readFolder(place)))
      return messages
    },
    listSent: () =>
      Promise.all(
        receivedMails.map(async ({ content }) => {
          const { subject = '' } = await simpleParser(Buffer.from(content, 'latin1'))
          return { subject, text: await readText(Buffer.from(content, 'latin1')) }
        }),
      ),
  }
}

const readText = async (source: Buffer): Promise<string> => {
  const { html, text } = await simpleParser(source)
  return html || text || ''
}
