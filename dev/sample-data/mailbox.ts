/*
 * Builds one mailbox of sample mail from a plan, a random source and a given present time. Threads
 * come in one after another until the size is reached; each gets a place and an id, and its
 * letters become messages that link back to the one before. The draws share one random source, so
 * their order shapes the result.
 */
import { foldersOf, type Place } from './folders.ts'
import { ODD_SUBJECTS } from './odd-subjects.ts'
import type { Random } from './random.ts'
import type { SampleContact, SampleMailbox, SampleMessage } from './records.ts'
import { anyThread, conversation, type Thread, type ThreadKind } from './threads.ts'

export type MailboxPlan = Readonly<{
  platform: SampleMailbox['platform']
  owner: SampleContact
  /** About this many messages: the last thread comes in whole. */
  size: number
}>

const LONGEST_THREAD = 120
const SNIPPET_LENGTH = 160
const FRESH_MS = 2 * 24 * 3_600_000

const CATEGORIES: Readonly<Record<SampleMailbox['platform'], Readonly<Record<ThreadKind, string>>>> = {
  gmail: {
    conversation: 'primary',
    invitation: 'primary',
    newsletter: 'promotions',
    receipt: 'updates',
    notice: 'social',
  },
  outlook: {
    conversation: 'focused',
    invitation: 'focused',
    newsletter: 'other',
    receipt: 'focused',
    notice: 'other',
  },
}

/**
 * One roll decides both questions. At 0.1 a newsletter goes to spam and any other thread to the
 * inbox; at 0.9 both are filed, and from 0.97 on both go to the trash.
 */
const placeOf = ({ kind }: Thread, random: Random): Place => {
  const dice = random.next()
  if (kind === 'newsletter' && dice < 0.15) return 'spam'
  if (dice < 0.7) return 'inbox'
  if (dice < 0.85) return 'archive'
  return dice < 0.97 ? 'filed' : 'trash'
}

/** The shared beginning is as long as in the real ones: who compares only the first letters finds them all equal. */
const idMaker = (platform: SampleMailbox['platform'], random: Random): (() => string) => {
  if (platform === 'gmail') return () => random.hex(16)
  const root = random.hex(56)
  return () => `${root}${random.hex(16)}=`
}

export const createMailbox = (
  { platform, owner, size }: MailboxPlan,
  random: Random,
  now: number,
): SampleMailbox => {
  const scene = { random, owner, now }
  const { folders, placeIn } = foldersOf(platform, random)
  const newId = idMaker(platform, random)
  const messages: SampleMessage[] = []

  const takeIn = (thread: Thread) => {
    const { kind, language } = thread
    const place = placeOf(thread, random)
    const threadId = newId()
    let previous: SampleMessage | undefined
    for (const letter of thread.letters) {
      const isOwn = letter.from.address === owner.address
      // Only the last letter of a thread can become a draft, and only if the owner wrote it.
      const isDraft = isOwn && letter === thread.letters.at(-1) && random.chance(0.05)
      const id = newId()
      // While this object is built, previous still holds the letter before, or undefined for the
      // first. So the first message of a Gmail thread takes the thread's id as its own, and later
      // ones get theirs.
      previous = {
        ...letter,
        id: previous || platform === 'outlook' ? id : threadId,
        threadId,
        messageId: `<${random.hex(24)}@${letter.from.address.split('@')[1]}>`,
        previous,
        folderIds: placeIn(isDraft ? 'drafts' : isOwn ? 'sent' : place),
        snippet: letter.paragraphs.join(' ').slice(0, SNIPPET_LENGTH),
        isBulk: kind !== 'conversation' && kind !== 'invitation',
        language,
        unread: !isOwn && random.chance(now - letter.date < FRESH_MS ? 0.6 : 0.04),
        starred: random.chance(0.03),
        category: CATEGORIES[platform][kind],
      }
      messages.push(previous)
    }
  }

  takeIn(conversation(scene, Math.min(LONGEST_THREAD, size)))
  // These come in whatever the size is, so a small mailbox can exceed its plan.
  for (const subject of ODD_SUBJECTS) takeIn(conversation(scene, 2, subject))
  while (messages.length < size) takeIn(anyThread(scene))
  // Newest first, across all threads.
  messages.sort((one, other) => other.date - one.date)
  return { accountId: `${platform}-${owner.address}`, platform, owner, folders, messages }
}
