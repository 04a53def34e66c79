// Sorts the inbox mail of the last hours by what the user should do with it, using the category of each
// message. Every text that a model would write is marked.

import { categoryOf } from '../mail/mail-category.ts'
import { isInFolder, type Mailbox } from '../mail/mailbox.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import type { SampleMessage } from '../sample/records.ts'
import { keptRecords } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'
import { scriptedText } from './scripted-text.ts'

type Section = 'quick_win' | 'needs_you' | 'just_archive' | 'cleanup'
type Newest = Readonly<{ mailbox: Mailbox; message: SampleMessage }>

/** The date of the newest message that the user has dealt with, by address and conversation. */
const settledDates = keptRecords<number>('triage-settled')
/**
 * The address is part of the key because two mailboxes may hold the same conversation id.
 */
const threadKey = (address: string, threadId: string): string => `${address}\n${threadId}`

/** Marks a conversation as dealt with. Returns false when no mailbox has it. */
export const settleThread = (
  store: UserStore,
  { account, threadId }: Readonly<{ account: string; threadId: string }>,
): boolean => {
  // Only the given account is put in lower case, so the owners' addresses must already be.
  const mailbox = store.of(mailboxes).all.find(({ owner }) => owner.address === account.toLowerCase())
  // Takes the last message as the newest, so `thread` must return the oldest first.
  const newest = mailbox?.thread(threadId).at(-1)
  if (!mailbox || !newest) return false
  // Keeps the date of the message and not the present time, so a later message opens the
  // conversation again.
  store.of(settledDates).set(threadKey(mailbox.owner.address, threadId), newest.date)
  return true
}

export const triageMail = (store: UserStore, hours: number): object => {
  const { all } = store.of(mailboxes)
  const settled = store.of(settledDates)
  // Converts hours to milliseconds: 24 hours are 86,400,000.
  const newest = all.flatMap(mailbox => newestOfThreads(mailbox, Date.now() - hours * 3_600_000))
  // The comparison is strict, so the message that was settled stays hidden itself. A conversation
  // without an entry counts as settled at 0 and is shown.
  const open = newest.filter(
    ({ mailbox, message }) =>
      message.date > (settled.get(threadKey(mailbox.owner.address, message.threadId)) ?? 0),
  )
  const sections = Map.groupBy(open, ({ message }) => sectionOf(message))
  // `Map.groupBy` has no entry for a section without mail, which must still appear as an empty
  // list.
  const itemsOf = (section: Section) => (sections.get(section) ?? []).map(entry => toItem(section, entry))
  // The counts are of conversations, not of messages, and include the settled ones. With 10 recent
  // conversations of which 3 are settled, `inbox_emails` is 10 and `terminal_hidden` is 3.
  return {
    as_of: new Date().toISOString(),
    accounts: all.map(({ owner }) => owner.address),
    hours,
    quick_win: itemsOf('quick_win'),
    needs_you: itemsOf('needs_you'),
    just_archive: itemsOf('just_archive'),
    cleanup: itemsOf('cleanup'),
    coverage: { inbox_emails: newest.length, classified: newest.length, unclassified: 0, duplicate: 0 },
    pipeline_health: { status: 'ok', degraded_reasons: [] },
    terminal_hidden: newest.length - open.length,
  }
}

const newestOfThreads = (mailbox: Mailbox, sinceMs: number): readonly Newest[] => {
  const inbox = mailbox.folders.find(({ id }) => id === mailbox.folderId('inbox'))
  // Without an inbox folder nothing passes the filter, and the mailbox adds nothing.
  const recent = mailbox.messages.filter(
    message => message.date >= sinceMs && inbox && isInFolder(message, inbox),
  )
  const threads = Map.groupBy(recent, ({ threadId }) => threadId)
  // Takes the first message of each group as the newest. This relies on `mailbox.messages` having
  // the newest first, the reverse of what `settleThread` expects from `thread`.
  return [...threads.values()].flatMap(([message]) => (message ? [{ mailbox, message }] : []))
}

/**
 * The category decides first, so bulk mail that asks a question is still cleanup. For the rest, a
 * question mark in any paragraph means that the user has to answer.
 */
const sectionOf = (message: SampleMessage): Section => {
  const category = categoryOf(message)
  if (category === 'cleanup') return 'cleanup'
  if (category === 'upcoming') return 'just_archive'
  return message.paragraphs.some(text => text.includes('?')) ? 'needs_you' : 'quick_win'
}

/**
 * The section is part of the id, and `emails` holds the newest message alone, not the whole
 * conversation.
 */
const toItem = (section: Section, { mailbox, message }: Newest): object => {
  const { id, threadId, subject, from, snippet, date, attachments } = message
  return {
    id: `${section}:${id}`,
    thread_id: threadId,
    account_id: mailbox.accountId,
    account_email: mailbox.owner.address,
    platform: mailbox.provider,
    folder_id: mailbox.folderId('inbox'),
    subject,
    summary: scriptedText(snippet),
    state: 'open',
    emails: [
      {
        email_id: id,
        message_id: message.messageId,
        subject,
        sender: from.name,
        sender_email: from.address,
        received_at: new Date(date).toISOString(),
        snippet,
        to: message.to.map(({ address }) => address),
        cc: message.cc.map(({ address }) => address),
        has_attachments: attachments.length > 0,
      },
    ],
    ...proposalFor(section, from.address),
  }
}

/**
 * Returns the fields that differ by section, which `toItem` spreads into the item. Mail that is
 * just to be archived needs no proposal. There is no default case, so a strict type check points
 * here when a section is added.
 */
const proposalFor = (section: Section, sender: string): object => {
  switch (section) {
    case 'quick_win':
      return { draft: { to: [sender], body_text: scriptedText('Thank you, that helps.') } }
    case 'needs_you':
      return {
        options: [
          { option_id: 'yes', name: 'Yes', draft: { body_text: scriptedText('Yes, gladly.') } },
          { option_id: 'no', name: 'No', draft: { body_text: scriptedText('Sorry, I cannot.') } },
        ],
      }
    case 'just_archive':
      return {}
    case 'cleanup':
      return { action: { type: 'unsubscribe' }, cleanup_reason: 'bulk mail' }
  }
}
