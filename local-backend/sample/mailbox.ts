// Generates a whole sample mailbox: its folders, and conversations with their ids and places.

import { foldersOf, GROUP_FOLDER, type OwnFolders, type Place } from './folders.ts'
import { SAMPLE_GROUP } from './identities.ts'
import { idMaker } from './ids.ts'
import { inlinePicture } from './inline-pictures.ts'
import { ODD_SUBJECTS } from './odd-subjects.ts'
import type { Random } from './random.ts'
import type { SampleAttachment, SampleContact, SampleMailbox, SampleMessage } from './records.ts'
import {
  conversation,
  createOpenInvitations,
  createRandomThread,
  type Thread,
  type ThreadKind,
} from './threads.ts'

export type MailboxPlan = Readonly<{
  provider: SampleMailbox['provider']
  owner: SampleContact
  /**
   * When set, the mailbox gets neither the group folder nor the group threads.
   */
  sharedThrough?: string | undefined
  /** The approximate number of messages. The last conversation is added as a whole. */
  size: number
  /** More mail is generated until the inbox contains this many messages. */
  inboxSize?: number | undefined
  /**
   * Hand-written mail on top of the inbox. The generated mail is then older than `sinceMs`, and nearly all of
   * it is read.
   */
  recent?: Readonly<{ threads: readonly Thread[]; sinceMs: number; ownFolders: OwnFolders }> | undefined
}>

/**
 * Caps the first conversation: a size of 50 asks for 50 letters, a size of 1000 for 120.
 */
const LONGEST_THREAD = 120
const GROUP_THREAD_LENGTHS = [3, 1, 2]
const SNIPPET_LENGTH = 160
const FRESH_MS = 2 * 24 * 3_600_000

/**
 * The nested records make the type check fail until a new provider or thread kind has its entry
 * here.
 */
export const CATEGORIES: Readonly<Record<SampleMailbox['provider'], Readonly<Record<ThreadKind, string>>>> = {
  gmail: {
    conversation: 'primary',
    invitation: 'primary',
    newsletter: 'promotion',
    receipt: 'update',
    notice: 'social',
  },
  outlook: {
    conversation: 'focused',
    invitation: 'focused',
    newsletter: 'other',
    receipt: 'focused',
    notice: 'other',
  },
  imap: { conversation: '', invitation: '', newsletter: '', receipt: '', notice: '' },
}

export const snippetOf = (paragraphs: readonly string[]): string =>
  paragraphs.join(' ').slice(0, SNIPPET_LENGTH)

/**
 * One roll decides everything. Most kinds go to the inbox in 70 % of cases, to the archive in 15
 * %, to a filed place in 12 % and to the trash in 3 %. For newsletters, spam takes the lowest 15 %
 * first, which leaves 55 % for the inbox: a roll of 0.1 puts a newsletter in spam, but a receipt
 * in the inbox.
 */
const placeOf = ({ kind }: Thread, random: Random): Place => {
  const dice = random.next()
  if (kind === 'newsletter' && dice < 0.15) return 'spam'
  if (dice < 0.7) return 'inbox'
  if (dice < 0.85) return 'archive'
  return dice < 0.97 ? 'filed' : 'trash'
}

/** Returns the inline pictures of the message at this position in its mailbox. */
const picturesAt = (position: number): readonly SampleAttachment[] => [
  ...(position % 13 === 5 ? [inlinePicture(`chart${position}`, 'chart.png')] : []),
  ...(position % 31 === 18 ? [inlinePicture(`swatches${position}`, 'swatches.png')] : []),
]

const addressedToGroup = (thread: Thread): Thread => {
  const to = [{ name: SAMPLE_GROUP.name, address: SAMPLE_GROUP.address }]
  return { ...thread, letters: thread.letters.map(letter => ({ ...letter, to, cc: [] })) }
}

/**
 * All steps draw from the same random source in turn, so adding or moving a draw changes what
 * comes after it.
 */
export const createMailbox = (
  { provider, owner, sharedThrough, size, inboxSize = 0, recent }: MailboxPlan,
  random: Random,
  now: number,
): SampleMailbox => {
  const scene = { random, owner, now: recent?.sinceMs ?? now }
  const { folders: allFolders, placeIn } = foldersOf(provider, random, recent?.ownFolders)
  // Compares by identity, as does the check before the group threads, so foldersOf() has to return
  // the GROUP_FOLDER object itself.
  const folders = sharedThrough ? allFolders.filter(folder => folder !== GROUP_FOLDER) : allFolders
  const accountId = `${provider}-${owner.address}`
  const ids = idMaker(accountId, random)
  const messages: SampleMessage[] = []
  const forgottenShare = recent ? 0.002 : 0.04

  // Expects the letters with the oldest first, as each one links to the one before. Given folder
  // ids apply to the whole thread; otherwise own letters go to the sent folder or the drafts, and
  // the others to the place of the thread. A thread with a preset place gets no drafts and no
  // added pictures.
  const addThread = (thread: Thread, folderIds?: readonly string[]) => {
    const { kind, language } = thread
    const place = thread.place ?? placeOf(thread, random)
    let previous: SampleMessage | undefined
    for (const letter of thread.letters) {
      const isOwn = letter.from.address === owner.address
      const isDraft = isOwn && !thread.place && letter === thread.letters.at(-1) && random.chance(0.05)
      const own = ids.ofMessage(letter.from.address)
      const pictures = kind === 'conversation' && !isDraft && !thread.place ? picturesAt(messages.length) : []
      // The first letter creates the thread id from its own ids, and later letters inherit it.
      // Values that a letter sets for unread or starred win over chance.
      previous = {
        ...letter,
        ...own,
        attachments: [...letter.attachments, ...pictures],
        threadId: previous?.threadId ?? ids.ofThread(own),
        previous,
        folderIds: folderIds ?? placeIn(isDraft ? 'drafts' : isOwn ? 'sent' : place),
        snippet: snippetOf(letter.paragraphs),
        isBulk: kind !== 'conversation' && kind !== 'invitation',
        language,
        unread:
          letter.unread ?? (!isOwn && random.chance(now - letter.date < FRESH_MS ? 0.6 : forgottenShare)),
        starred: letter.starred ?? random.chance(0.03),
        category: CATEGORIES[provider][kind],
      }
      messages.push(previous)
    }
  }

  addThread(conversation(scene, Math.min(LONGEST_THREAD, size)))
  for (const subject of ODD_SUBJECTS) addThread(conversation(scene, 2, subject))
  // With a size of 300 and 299 messages, a thread of five still goes in whole and makes 304. The
  // threads below come on top of that.
  while (messages.length < size) addThread(createRandomThread(scene))
  if (folders.includes(GROUP_FOLDER))
    for (const length of GROUP_THREAD_LENGTHS)
      addThread(addressedToGroup(conversation(scene, length)), [GROUP_FOLDER.id])
  if (provider === 'imap')
    for (const thread of createOpenInvitations(scene)) addThread(thread, placeIn('inbox'))
  for (const thread of recent?.threads ?? []) addThread(thread)
  const [inboxId = ''] = placeIn('inbox')
  // Only letters from others count, because own ones are not filed in the inbox. If 8 are missing,
  // a thread with three letters from others and two of the owner leaves 5. Without an inboxSize
  // the result is zero or less, and the loop is skipped.
  let missing = inboxSize - messages.filter(({ folderIds }) => folderIds.includes(inboxId)).length
  while (missing > 0) {
    const thread = createRandomThread(scene)
    addThread({ ...thread, place: 'inbox' })
    missing -= thread.letters.filter(({ from }) => from.address !== owner.address).length
  }
  // Sorting comes last because the inline pictures depend on the position at which a message was
  // added. The links to previous messages are references, so they survive the new order.
  messages.sort((one, other) => other.date - one.date)
  return { accountId, provider, owner, sharedThrough, folders, messages }
}
