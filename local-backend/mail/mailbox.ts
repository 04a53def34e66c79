import { randomInt } from 'node:crypto'
import { GMAIL_SYNTHETIC_ARCHIVE_ID, isGmailArchivedFolderSet } from '#shared/mail/folder-ids.ts'
import { FOLDER_MATCHERS, type FolderKey, folderKeyOfName } from '#shared/mail/folders.ts'
import { type IdMaker, idMaker } from '../sample/ids.ts'
import { CATEGORIES, snippetOf } from '../sample/mailbox.ts'
import { Random } from '../sample/random.ts'
import type { SampleFolder, SampleInvitation, SampleMailbox, SampleMessage } from '../sample/records.ts'
import { conversation } from '../sample/threads.ts'

export type MailChange =
  | Readonly<{ type: 'added' | 'deleted'; message: SampleMessage }>
  | Readonly<{ type: 'updated'; message: SampleMessage; before: SampleMessage }>
  /** As the change feed sends it. */
  | Readonly<{ type: 'snooze'; event: Readonly<Record<string, unknown>> }>

/** No label of its own: mail that lies nowhere else. */
const GMAIL_ARCHIVE: SampleFolder = {
  id: GMAIL_SYNTHETIC_ARCHIVE_ID,
  name: 'Archive',
  wellKnownName: 'archive',
  parentId: null,
}

export const liesIn = ({ folderIds, starred }: SampleMessage, folder: SampleFolder): boolean => {
  if (folder === GMAIL_ARCHIVE) return isGmailArchivedFolderSet(folderIds)
  if (folder.wellKnownName !== 'starred') return folderIds.includes(folder.id)
  return starred && !folderIds.some(id => id === 'SPAM' || id === 'TRASH')
}

type Changeable = Pick<SampleMessage, 'unread' | 'starred' | 'folderIds'>

const newestFirst = (one: SampleMessage, other: SampleMessage): number =>
  other.date - one.date || (one.id < other.id ? -1 : 1)

/** One mailbox, with everything that can happen to its mail. */
export class Mailbox {
  readonly accountId: string
  readonly provider: SampleMailbox['provider']
  readonly owner: SampleMailbox['owner']
  readonly sharedThrough: SampleMailbox['sharedThrough']
  /** Addresses of the newsletters that the owner no longer wants. */
  readonly unsubscribedSenders = new Set<string>()
  /** By message, the Gmail labels that it does not show while it lies in spam or trash. */
  readonly hiddenLabels = new Map<string, readonly string[]>()
  readonly #folders: SampleFolder[]
  readonly #messages: Map<string, SampleMessage>
  #record: (change: MailChange) => void
  /** Not by the clock: mailboxes that open in the same moment would give their new mail the same ids. */
  readonly #random = new Random(randomInt(2 ** 32))
  readonly #ids: IdMaker
  #newestFirst: readonly SampleMessage[] | undefined

  constructor(
    { accountId, provider, owner, sharedThrough, folders, messages }: SampleMailbox,
    record: (change: MailChange) => void,
  ) {
    this.accountId = accountId
    this.provider = provider
    this.owner = owner
    this.sharedThrough = sharedThrough
    this.#folders = [...folders]
    this.#messages = new Map(messages.map(message => [message.id, message]))
    this.#record = record
    this.#ids = idMaker(accountId, this.#random)
  }

  get folders(): readonly SampleFolder[] {
    return this.#folders
  }

  /** With Gmail's archive, which is listed and counted like its labels. */
  get listedFolders(): readonly SampleFolder[] {
    return this.provider === 'gmail' ? [...this.#folders, GMAIL_ARCHIVE] : this.#folders
  }

  /** Newest first. */
  get messages(): readonly SampleMessage[] {
    this.#newestFirst ??= [...this.#messages.values()].sort(newestFirst)
    return this.#newestFirst
  }

  find(emailId: unknown): SampleMessage | undefined {
    return this.#messages.get(String(emailId))
  }

  /** Its members in every folder, oldest first. */
  thread(threadId: string): readonly SampleMessage[] {
    return this.messages.filter(message => message.threadId === threadId).reverse()
  }

  addFolder(folder: SampleFolder): void {
    this.#folders.push(folder)
  }

  /** By its id, or by a name that folders of every account have. Nothing when this mailbox has none. */
  findFolder(asked: unknown): SampleFolder | undefined {
    const name = String(asked)
    const key = folderKeyOfName(name)
    const known =
      this.folders.find(({ id }) => id === name) ?? (key && this.folders.find(FOLDER_MATCHERS[key]))
    return known || (key === 'archive' && this.provider === 'gmail' ? GMAIL_ARCHIVE : undefined)
  }

  folderId(key: FolderKey): string {
    const folder = this.folders.find(FOLDER_MATCHERS[key])
    if (!folder) throw new Error(`${this.accountId} has no folder for ${key}`)
    return folder.id
  }

  /** A new message from somebody, unread in the inbox unless said otherwise. With `previous` it is an answer. */
  deliver(given: Partial<SampleMessage> = {}): SampleMessage {
    const { previous } = given
    const now = Date.now()
    const { letters, language } = conversation({ random: this.#random, owner: this.owner, now }, 2)
    const letter = letters.find(({ from }) => from.address !== this.owner.address)
    if (!letter) throw new Error('Nobody writes to this mailbox')
    const ids = this.#ids.ofMessage((given.from ?? letter.from).address)
    const message: SampleMessage = {
      ...letter,
      ...ids,
      threadId: previous?.threadId ?? this.#ids.ofThread(ids),
      folderIds: [this.folderId('inbox')],
      snippet: snippetOf(given.paragraphs ?? letter.paragraphs),
      isBulk: false,
      language,
      date: now,
      unread: true,
      starred: false,
      category: CATEGORIES[this.provider].conversation,
      ...given,
    }
    this.#put(message)
    this.#record({ type: 'added', message })
    return message
  }

  /** Gives the message as it then is. Nothing happens when nothing is different. */
  update(emailId: string, changes: Partial<Changeable>): SampleMessage {
    const before = this.#messages.get(emailId)
    if (!before) throw new Error(`${this.accountId} has no message ${emailId}`)
    const isMoved = changes.folderIds !== undefined && `${changes.folderIds}` !== `${before.folderIds}`
    if (isMoved && this.provider === 'imap') return this.#moveToNewId(before, changes)
    const message = { ...before, ...changes }
    if (!isMoved && message.unread === before.unread && message.starred === before.starred) return before
    this.#put(message)
    this.#record({ type: 'updated', message, before })
    return message
  }

  /** The message itself stays the same, so the feed tells nothing. */
  updateInvitation(emailId: string, changes: Partial<SampleInvitation>): void {
    const message = this.#messages.get(emailId)
    if (message?.invitation) this.#put({ ...message, invitation: { ...message.invitation, ...changes } })
  }

  remove(emailId: string): void {
    const message = this.#messages.get(emailId)
    if (!message) return
    this.#messages.delete(emailId)
    this.#newestFirst = undefined
    this.#record({ type: 'deleted', message })
  }

  /** Whatever `change` does to this mailbox reaches no change feed and wakes no stream, as when a provider loses events. */
  withoutEvents<Result>(change: () => Result): Result {
    const record = this.#record
    this.#record = () => undefined
    try {
      return change()
    } finally {
      this.#record = record
    }
  }

  /** Snoozing changes no message, but the feed tells of it. */
  announceSnooze(event: Readonly<Record<string, unknown>>): void {
    this.#record({ type: 'snooze', event })
  }

  /** On an IMAP server a moved message is a new one in its new folder. */
  #moveToNewId(before: SampleMessage, changes: Partial<Changeable>): SampleMessage {
    this.remove(before.id)
    const { id } = this.#ids.ofMessage(before.from.address)
    return this.deliver({ ...before, ...changes, id })
  }

  #put(message: SampleMessage): void {
    this.#messages.set(message.id, message)
    this.#newestFirst = undefined
  }
}
