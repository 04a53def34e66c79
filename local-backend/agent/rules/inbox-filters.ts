// Filters that Gmail and Outlook run in the mailbox themselves: on all new mail, and on the inbox when
// requested.

import { randomBytes } from 'node:crypto'
import { z } from 'zod'
import type { Mailbox } from '../../mail/mailbox.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { archive, moveByUser, setRead } from '../../mail/message-changes.ts'
import type { SampleMessage } from '../../sample/records.ts'
import type { UserStore } from '../../store/user-store.ts'
import { senderText } from './rule-matches.ts'

/**
 * Blank words are refused because every text includes the empty string, so one such word would
 * match all mail. A missing list becomes an empty one.
 */
const Words = z.array(z.string().trim().min(1)).default([])
/**
 * At least one word is required across both lists, since an empty list sets no limit and two of
 * them would catch every message.
 */
export const InboxFilter = z.object({
  conditions: z
    .object({ from: Words, subject_contains_any: Words })
    .refine(({ from, subject_contains_any: subject }) => from.length + subject.length > 0),
  actions: z
    .object({
      move_to: z.string().trim().min(1).optional(),
      add_label: z.string().trim().min(1).optional(),
      archive: z.literal(true).optional(),
      mark_read: z.literal(true).optional(),
    })
    .refine(actions => Object.keys(actions).length > 0),
})
export type InboxFilter = z.infer<typeof InboxFilter>

/**
 * Both lists must hold, but one word is enough within each. With `from: ['anna']` and subject
 * words "invoice" and "bill", mail from Anna titled "Your bill" matches, while the same title from
 * somebody else doesn't.
 */
export const matchesFilter = (
  { conditions }: Pick<InboxFilter, 'conditions'>,
  { from, subject }: Pick<SampleMessage, 'from' | 'subject'>,
): boolean => {
  const holdsOne = (text: string, words: readonly string[]) =>
    words.length === 0 || words.some(word => text.toLowerCase().includes(word.toLowerCase()))
  return holdsOne(senderText(from), conditions.from) && holdsOne(subject, conditions.subject_contains_any)
}

/** Returns the id of the folder with this name, and creates the folder if it is missing. */
const folderNamed = (mailbox: Mailbox, name: string): string => {
  // Case is ignored, so a filter that names "bills" uses an existing "Bills" instead of adding a
  // second folder.
  const known = mailbox.folders.find(folder => folder.name.toLowerCase() === name.toLowerCase())
  if (known) return known.id
  const unique = randomBytes(16).toString('hex')
  // Gmail labels that a user has created have ids with this prefix.
  const id = mailbox.provider === 'gmail' ? `Label_${unique}` : unique
  mailbox.addFolder({ id, name, wellKnownName: null, parentId: null })
  return id
}

const apply = ({ actions }: InboxFilter, mailbox: Mailbox, { id }: SampleMessage): void => {
  // Looks the message up again for each step, so that a step works with the folder ids that the
  // one before it left. The step is skipped if the message can't be found.
  const change = (work: (message: SampleMessage) => unknown) => {
    const message = mailbox.find(id)
    if (message) work(message)
  }
  const { move_to: folder, add_label: label } = actions
  if (actions.mark_read) change(message => setRead(true)(message, mailbox))
  // Labels are added beside the present folders, and the set keeps a label from appearing twice.
  // For a mailbox of another provider `add_label` has no effect.
  if (label && mailbox.provider === 'gmail')
    change(({ folderIds }) =>
      mailbox.update(id, { folderIds: [...new Set([...folderIds, folderNamed(mailbox, label)])] }),
    )
  // A move takes precedence: with both `move_to` and `archive`, the message is only moved.
  if (folder) change(message => moveByUser(folderNamed(mailbox, folder))(message, mailbox))
  else if (actions.archive) change(message => archive(message, mailbox))
}

class InboxFilters {
  /**
   * The inner key is the filter's JSON text, so equal filters count as one. The order of words
   * matters: the same words in another order make a second filter.
   */
  readonly #filters = new Map<Mailbox, Map<string, InboxFilter>>()

  constructor(store: UserStore) {
    const mail = store.of(mailboxes)
    // Starts at the present position, so that only changes after this one are filtered. It
    // advances before a filter is applied, so a change that is reported again is ignored.
    let position = mail.position
    mail.onProviderChange(change => {
      if (change.position <= position) return
      position = change.position
      if (change.type !== 'added' || !change.message.folderIds.includes(change.mailbox.folderId('inbox')))
        return
      // Only the first match in the order of adding is applied. If two filters match a message,
      // the later one does nothing to it.
      const filter = [...this.#of(change.mailbox).values()].find(one => matchesFilter(one, change.message))
      if (filter) apply(filter, change.mailbox, change.message)
    })
  }

  has(mailbox: Mailbox, filter: InboxFilter): boolean {
    return this.#of(mailbox).has(JSON.stringify(filter))
  }

  add(mailbox: Mailbox, filter: InboxFilter): void {
    this.#of(mailbox).set(JSON.stringify(filter), filter)
    const { move_to: folder, add_label: label } = filter.actions
    // Creates the folders at once, so they exist even before any mail matches.
    for (const name of [folder, mailbox.provider === 'gmail' && label]) if (name) folderNamed(mailbox, name)
  }

  /** Applies a filter to the mail in the inbox. Returns the number of messages that it matched. */
  applyToInbox(mailbox: Mailbox, filter: InboxFilter): number {
    const inbox = mailbox.folderId('inbox')
    // Collects the matches before changing them, because applying a filter can take messages out
    // of the inbox that is being searched.
    const caught = mailbox.messages.filter(
      message => message.folderIds.includes(inbox) && matchesFilter(filter, message),
    )
    for (const message of caught) apply(filter, mailbox, message)
    return caught.length
  }

  #of(mailbox: Mailbox): Map<string, InboxFilter> {
    return this.#filters.getOrInsertComputed(mailbox, () => new Map())
  }
}

export const inboxFilters = (store: UserStore): InboxFilters => new InboxFilters(store)
