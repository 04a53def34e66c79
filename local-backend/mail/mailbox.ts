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
  /** A change of a snooze, in the form that the change feed sends. */
  | Readonly<{ type: 'snooze'; event: Readonly<Record<string, unknown>> }>

/** Gmail's archive. It is no real label, but stands for mail without any other place. */
const GMAIL_ARCHIVE: SampleFolder = {
  id: GMAIL_SYNTHETIC_ARCHIVE_ID,
  name: 'Archive',
  wellKnownName: 'archive',
  parentId: null,
}

export const isInFolder = ({ folderIds, starred }: SampleMessage, folder: SampleFolder): boolean => {
  if (folder === GMAIL_ARCHIVE) return isGmailArchivedFolderSet(folderIds)
  if (folder.wellKnownName !== 'starred') return folderIds.includes(folder.id)
  return starred && !folderIds.some(id => id === 'SPAM' || id === 'TRASH')
}

type Changeable = Pick<SampleMessage, 'unread' | 'starred' | 'folderIds'>

const newestFirst = (one: SampleMessage, other: SampleMessage): number =>
  other.date - one.date || (one.id < other.id ? -1 : 1)

/** A sample mailbox with its folders and messages, and the operations that change them. */
export class Mailbox {
  readonly accountId: string
  readonly provider: SampleMailbox['provider']
  readonly owner: SampleMailbox['owner']
  readonly sharedThrough: SampleMailbox['sharedThrough']
  /** Addresses of newsletters from which the owner has unsubscribed. */
  readonly unsubscribedSenders = new Set<string>()
  /** Maps a message in spam or trash to the Gmail labels that it gets back when it is restored. */
  readonly hiddenLabels = new Map<string, readonly string[]>()
  readonly #folders: SampleFolder[]
  readonly #messages: Map<string, SampleMessage>
  #record: (change: MailChange) => void
  /**
   * Seeded at random and not by the clock: mailboxes that are opened at the same moment would give their new
   * mail the same ids.
   */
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

  /** All folders, including Gmail's archive, which is listed and counted like a label. */
  get listedFolders(): readonly SampleFolder[] {
    return this.provider === 'gmail' ? [...this.#folders, GMAIL_ARCHIVE] : this.#folders
  }

  /** All messages, the newest first. */
  get messages(): readonly SampleMessage[] {
    this.#newestFirst ??= [...this.#messages.values()].sort(newestFirst)
    return this.#newestFirst
  }

  find(emailId: unknown): SampleMessage | undefined {
    return this.#messages.get(String(emailId))
  }

  /** Returns the messages of a conversation from all folders, the oldest first. */
  thread(threadId: string): readonly SampleMessage[] {
    return this.messages.filter(message => message.threadId === threadId).reverse()
  }

  addFolder(folder: SampleFolder): void {
    this.#folders.push(folder)
  }

  /** Finds a folder by its id, or by a common name such as "inbox". */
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

  /**
   * Adds a message from somebody else. By default it is unread and in the inbox. With `previous` it is an
   * answer.
   */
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

  /** Changes a message and returns it. Does nothing when no value is different. */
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

  /**
   * Changes what is known about an invitation. The message itself stays the same, so the change feed does not
   * report it.
   */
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

  /**
   * Runs a change that neither the change feed nor the long poll reports, as when a provider loses events.
   * For tests.
   */
  withoutEvents<Result>(change: () => Result): Result {
    const record = this.#record
    this.#record = () => undefined
    try {
      return change()
    } finally {
      this.#record = record
    }
  }

  /** Reports a snooze in the change feed. It does not change a message. */
  announceSnooze(event: Readonly<Record<string, unknown>>): void {
    this.#record({ type: 'snooze', event })
  }

  /** Moves a message of an IMAP mailbox, where it gets a new id in its new folder. */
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
