// Reads and changes the mailbox of a random day directly on its server, as another device does.

import type { ImapFlow } from 'imapflow'
import { isInFolder, type Mailbox } from '#local-backend/mail/mailbox.ts'
import { archive, moveByUser, moveTo } from '#local-backend/mail/message-changes.ts'
import { snoozes, stateOf } from '#local-backend/mail/snoozes.ts'
import type { SampleMessage } from '#local-backend/sample/records.ts'
import type { UserStore } from '#local-backend/store/user-store.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'

export type FiledMessage = Readonly<{ subject: string; unread: boolean; starred: boolean }>

export const PLACES = ['inbox', 'archive', 'trash', 'spam', 'own'] as const
export type Place = (typeof PLACES)[number]
/** All compared places, including the folders for mail that the user writes. */
export type Box = Place | 'drafts' | 'sent'

/**
 * The server of a random day. Messages are identified by their subjects, because an IMAP message gets a new
 * id when it moves.
 */
export type Server = Readonly<{
  accountId: string
  folderIds: Readonly<Record<Box, string>>
  /** Reads a folder without snoozed mail. */
  read(box: Box): Promise<readonly FiledMessage[]>
  /** Reads Gmail's list of starred mail. */
  readStarred?(): Promise<readonly FiledMessage[]>
  /** Lists the subjects of a message's conversation, without deleted mail. */
  listConversation?(subject: string): readonly string[]
  /** Lists the subjects of all mail that the user has written, from any folder. */
  listWritten?(): readonly string[]
  /** Adds a message to the inbox, as an answer if another message is named. */
  deliver(subject: string, answered?: string): Promise<void>
  mark(subject: string, flags: Partial<Pick<FiledMessage, 'unread' | 'starred'>>): Promise<void>
  move(subject: string, place: Place): Promise<void>
}>

/** Whether the user has written the message. */
export const isWritten = (subject: string): boolean => subject.includes('version')

const OWN_LABEL = 'Label_1'
const OLD_MAIL_MS = 3_600_000
/** How many messages the mailbox contains at the start of a day. */
export const OLD_MAIL_COUNT = 6

/**
 * Returns a function that gives the dates of messages: first of old mail, then of new mail. They are full
 * seconds, because IMAP knows no fractions.
 */
const createDates = () => {
  let count = 0
  return () => {
    const nowMs = Math.ceil(Date.now() / 1000) * 1000
    return ++count > OLD_MAIL_COUNT ? nowMs : nowMs - OLD_MAIL_MS + count * 1000
  }
}

export const openBackendServer = (store: UserStore, mailbox: Mailbox): Server => {
  const isSnoozed = ({ threadId }: SampleMessage): boolean => {
    const snooze = store.of(snoozes).find(mailbox, threadId)
    return snooze !== undefined && stateOf(snooze) === 'snoozed'
  }
  const readFolder = (folderId: string) => {
    const folder = mailbox.findFolder(folderId)
    if (!folder) throw new Error(`No folder ${folderId}`)
    return mailbox.messages.filter(message => isInFolder(message, folder))
  }
  const isGmail = mailbox.provider === 'gmail'
  for (const { id } of [...mailbox.messages]) mailbox.remove(id)
  const own = isGmail ? OWN_LABEL : mailbox.folders.find(({ wellKnownName }) => !wellKnownName)?.id
  const folderIds = {
    inbox: mailbox.folderId('inbox'),
    archive: isGmail ? GMAIL_SYNTHETIC_ARCHIVE_ID : mailbox.folderId('archive'),
    trash: mailbox.folderId('trash'),
    spam: mailbox.folderId('spam'),
    own: own ?? '',
    drafts: mailbox.folderId('drafts'),
    sent: mailbox.folderId('sent'),
  }
  const { trash, spam } = folderIds
  // Places whose lists leave out snoozed mail.
  const hiding: readonly Box[] = isGmail ? ['inbox', 'archive'] : ['inbox']
  const find = (subject: string) => mailbox.messages.find(message => message.subject === subject)
  const nextDate = createDates()
  return {
    accountId: mailbox.accountId,
    folderIds,
    read: async place =>
      readFolder(folderIds[place]).filter(message => !hiding.includes(place) || !isSnoozed(message)),
    ...(isGmail && { readStarred: async () => readFolder('STARRED') }),
    listConversation: subject =>
      mailbox
        .thread(find(subject)?.threadId ?? '')
        .filter(({ folderIds: [folderId = ''] }) => ![trash, spam].includes(folderId))
        .map(each => each.subject),
    listWritten: () => mailbox.messages.map(({ subject }) => subject).filter(isWritten),
    async deliver(subject, answered) {
      const previous = answered === undefined ? undefined : find(answered)
      mailbox.deliver({ subject, previous, attachments: [], date: nextDate() })
    },
    async mark(subject, flags) {
      const message = find(subject)
      if (message) mailbox.update(message.id, flags)
    },
    async move(subject, place) {
      const message = find(subject)
      if (!message) return
      if (place === 'archive') archive(message, mailbox)
      else if (place === 'own') moveByUser(folderIds.own)(message, mailbox)
      else moveTo(folderIds[place])(message, mailbox)
    },
  }
}

const IMAP_FOLDERS = {
  inbox: 'INBOX',
  archive: 'Archive',
  trash: 'Trash',
  spam: 'Junk',
  own: 'Clients',
  drafts: 'Drafts',
  sent: 'Sent',
}

export const openImapServer = async (accountId: string, client: ImapFlow): Promise<Server> => {
  await client.mailboxCreate(IMAP_FOLDERS.own)
  for (const path of Object.values(IMAP_FOLDERS)) {
    const { exists } = await client.mailboxOpen(path)
    if (exists > 0) await client.messageDelete('1:*')
  }
  const nextDate = createDates()
  /** Requests wait for each other, because a connection can only have one folder open. */
  let tail: Promise<unknown> = Promise.resolve()
  const inTurn = <Answer>(work: () => Promise<Answer>): Promise<Answer> => {
    const turn = tail.then(work)
    tail = Promise.allSettled([turn])
    return turn
  }
  const list = async (box: Box) => {
    const { exists } = await client.mailboxOpen(IMAP_FOLDERS[box])
    return exists > 0 ? client.fetchAll('1:*', { flags: true, envelope: true }) : []
  }
  const withMessage = (subject: string, work: (uid: string) => Promise<unknown>): Promise<void> =>
    inTurn(async () => {
      for (const place of PLACES)
        for (const { uid, envelope } of await list(place))
          if (envelope?.subject === subject) return void (await work(`${uid}`))
    })
  const setFlag = (uid: string, flag: string, isSet: boolean | undefined) =>
    isSet !== undefined &&
    client[isSet ? 'messageFlagsAdd' : 'messageFlagsRemove'](uid, [flag], { uid: true })
  return {
    accountId,
    folderIds: IMAP_FOLDERS,
    read: box =>
      inTurn(async () =>
        (await list(box)).map(({ envelope, flags = new Set() }) => ({
          subject: envelope?.subject ?? '',
          unread: !flags.has('\\Seen'),
          starred: flags.has('\\Flagged'),
        })),
      ),
    deliver: (subject, answered) =>
      inTurn(async () => {
        const date = new Date(nextDate())
        const headers = [
          'From: Ben <ben@mail.test>',
          `Subject: ${subject}`,
          `Date: ${date.toUTCString()}`,
          `Message-ID: <${subject}.${accountId}>`,
          ...(answered === undefined
            ? []
            : [`In-Reply-To: <${answered}.${accountId}>`, `References: <${answered}.${accountId}>`]),
        ]
        await client.append('INBOX', `${headers.join('\r\n')}\r\n\r\nHello\r\n`, [], date)
      }),
    mark: (subject, { unread, starred }) =>
      withMessage(subject, async uid => {
        await setFlag(uid, '\\Seen', unread === undefined ? undefined : !unread)
        await setFlag(uid, '\\Flagged', starred)
      }),
    move: (subject, place) =>
      withMessage(subject, uid => client.messageMove(uid, IMAP_FOLDERS[place], { uid: true })),
  }
}
