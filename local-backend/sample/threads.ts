// Generates conversations, newsletters and invitations. The mailbox adds ids and folders later.

import { attachmentNamed, createRandomAttachments, toInvitationFile } from './attachments.ts'
import { COMPANIES } from './companies.ts'
import type { Place } from './folders.ts'
import { english } from './languages/english.ts'
import type { Language, Sent } from './languages/language.ts'
import { LANGUAGES } from './languages.ts'
import type { Random } from './random.ts'
import type { SampleContact, SampleMessage } from './records.ts'
import { wording } from './wording.ts'

/**
 * A message before it has an id and a folder. The generators below leave out the three optional
 * fields, so whoever reads them must expect undefined.
 */
export type Letter = Pick<
  SampleMessage,
  'from' | 'to' | 'cc' | 'subject' | 'paragraphs' | 'date' | 'attachments' | 'invitation' | 'written'
> &
  Partial<Pick<SampleMessage, 'replyTo' | 'unread' | 'starred'>>

export type ThreadKind = 'conversation' | 'invitation' | 'newsletter' | 'receipt' | 'notice'

/**
 * Conversations hold their letters from the oldest to the newest. The other kinds made here have
 * exactly one letter.
 */
export type Thread = Readonly<{
  kind: ThreadKind
  language: Language
  letters: readonly Letter[]
  /** The folder of the conversation. When it is given, no random pictures and drafts are added. */
  place?: Place
}>

/**
 * What the generators need to know. They take every choice from the one `random`, so an additional
 * draw in one place can change everything that is generated after it.
 */
export type Scene = Readonly<{
  random: Random
  owner: SampleContact
  now: number
  /** Limits the languages. By default, all are used, and mail is up to three years old. */
  languages?: readonly Language[]
  /**
   * The greatest age in milliseconds, counted back from `now`.
   */
  oldestMs?: number
}>

/** The details of a meeting. Missing ones are chosen at random. */
type MeetingPlan = Readonly<{
  language?: Language
  meeting?: Language['meetings'][number] | undefined
  date?: number
  /**
   * More than 10 sends the invitation to a mailing list instead of the owner.
   */
  daysAhead?: number
  isOccurrence?: boolean
}>

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS
/**
 * `chooseTime` squares its draw before it multiplies by this: 0.5 becomes 0.25, which is about 274
 * days ago and not a year and a half.
 */
const OLDEST_MS = 3 * 365 * DAY_MS
const LONGEST_EXCHANGE_MS = 10 * DAY_MS

/** Returns a random time. Recent ones are more likely, and one in thirty is today. */
const chooseTime = ({ random, now, oldestMs = OLDEST_MS }: Scene): number =>
  now - 60_000 - Math.floor(random.next() ** 2 * oldestMs)

/**
 * The short name serves for greetings and signatures. `contactOf` removes it before a person goes
 * into a letter.
 */
type Person = SampleContact & Readonly<{ shortName: string }>

const peopleOf = ({ people }: Language): Person[] =>
  people.map(([name, shortName, mailbox], index) => {
    // Companies are given out in turn and start again when there are more people than companies.
    // The same person therefore gets the same address each time.
    const { domain } = COMPANIES[index % COMPANIES.length] ?? COMPANIES[0]
    return { name, shortName, address: `${mailbox}@${domain}` }
  })

const contactOf = ({ name, address }: SampleContact): SampleContact => ({ name, address })

/**
 * The greeting names the recipient and the last line the sender, so swapping `from` and `to` would
 * make people greet themselves.
 */
const letterText = (language: Language, from: Person, to: Person, text: string): string[] => [
  language.greeting.replace('{name}', to.shortName),
  text,
  language.closing,
  from.shortName,
]

/**
 * Takes the part of the name before the first space. A name without a space is used whole.
 */
const ownerAsPerson = (owner: SampleContact): Person => ({
  ...owner,
  shortName: owner.name.split(' ')[0] ?? owner.name,
})

/**
 * Generates a conversation between the owner and one or two others. `givenSubject` replaces the language's
 * own subject.
 */
export const conversation = (scene: Scene, length: number, givenSubject?: string): Thread => {
  const { random, now } = scene
  const language = random.pick(scene.languages ?? LANGUAGES)
  const topic = random.pick(language.conversations)
  const people = peopleOf(language)
  const partner = random.below(people.length)
  // The list is doubled so that a second person can be taken past its end. With five people and
  // `partner` 4, the slice from 4 to 6 gives the last person and the first.
  const others = [...people, ...people].slice(partner, partner + 1 + random.below(2))
  const writers = [ownerAsPerson(scene.owner), ...others]
  // Index 0 is the owner, who begins a quarter of the conversations. Otherwise the partner does.
  const firstWriter = random.chance(0.25) ? 0 : 1
  const start = chooseTime(scene)
  // Limited to the time since the start, so that no letter is dated in the future.
  const span = Math.min(now - start, random.next() * LONGEST_EXCHANGE_MS)
  const fill = wording(random, language, start)
  // Filled once, so that all replies repeat the same subject behind their prefix.
  const subject = givenSubject ?? fill(topic.subject)
  const letters = Array.from({ length }, (_, turn): Letter => {
    // The writers take turns. With three of them and `firstWriter` 1, the order is 1, 2, 0, 1.
    const from = writers[(firstWriter + turn) % writers.length] ?? ownerAsPerson(scene.owner)
    // Compares objects and not addresses, so `from` has to be an element of `writers`. The first
    // of the others is the recipient, and the rest get a copy.
    const [to, ...cc] = writers.filter(writer => writer !== from)
    // Happens when the language lists no people, because the owner is then the only writer.
    if (!to) throw new Error('Nobody to write to')
    return {
      from: contactOf(from),
      to: [contactOf(to)],
      cc: cc.map(contactOf),
      subject: turn === 0 ? subject : `${language.replyPrefix}${subject}`,
      paragraphs: letterText(
        language,
        from,
        to,
        fill(turn === 0 ? topic.text : random.pick(language.replies)),
      ),
      date: start + Math.floor((span * turn) / length),
      attachments: createRandomAttachments(random),
    }
  })
  return { kind: 'conversation', language, letters }
}

/**
 * Builds a letter with a calendar file. Values from the plan win, and a random one is drawn only
 * for what is missing.
 */
const invitation = (scene: Scene, plan: MeetingPlan = {}): Thread => {
  const { random, owner } = scene
  const language = plan.language ?? random.pick(scene.languages ?? LANGUAGES)
  const [organizer, ...guests] = peopleOf(language)
  if (!organizer) throw new Error(`Nobody speaks ${language.locale}`)
  const date = plan.date ?? chooseTime(scene)
  const fill = wording(random, language, date)
  const meeting = plan.meeting ?? random.pick(language.meetings)
  const daysAhead = plan.daysAhead ?? random.below(14)
  // Rounds up to a midnight in UTC and adds 8 to 16 hours. A letter from noon of day 100 with
  // `daysAhead` 3 gives 103.5, so the meeting is on day 104. Even with 0 days ahead it starts
  // after the letter was sent.
  const startsAt = Math.ceil(date / DAY_MS + daysAhead) * DAY_MS + (8 + random.below(9)) * HOUR_MS
  // Removes a prefix up to the first colon, also a full-width one: "Invitation: Planning" becomes
  // "Planning". A subject without a colon stays as it is.
  const summary = fill(meeting.subject).replace(/^[^:：]+[:：]\s*/, '')
  const domain = organizer.address.split('@')[1]
  // Some invitations reach the owner through a mailing list, without naming them as a guest.
  const invited = daysAhead > 10 ? { name: 'Project team', address: `team@${domain}` } : owner
  const letter = {
    from: contactOf(organizer),
    to: [invited, ...guests.map(contactOf)],
    cc: [],
    subject: fill(meeting.subject),
    paragraphs: letterText(language, organizer, ownerAsPerson(owner), fill(meeting.text)),
    date,
    attachments: [attachmentNamed('invite.ics', random)],
    invitation: {
      uid: `${random.hex(24)}@${domain}`,
      summary,
      startsAt,
      endsAt: startsAt + HOUR_MS,
      location: random.pick(['Room 4', 'Studio', '会议室 A', 'قاعة الاجتماعات', '']),
      isOccurrence: plan.isOccurrence ?? false,
    },
  }
  // The file is made from the invitation and the letter, so both have to exist first. The finished
  // file then replaces the plain attachment in a copy of the letter.
  const attachments = letter.attachments.map(file => toInvitationFile(file, letter.invitation, letter))
  return { kind: 'invitation', language, letters: [{ ...letter, attachments }] }
}

/** Generates two unanswered invitations: to a single meeting and to one date of a series. */
export const createOpenInvitations = (scene: Scene): Thread[] => {
  // Relies on the order of the English meetings: the weekly one first, the coffee second.
  const [weekly, coffee] = english.meetings
  // Sent 20 hours ago, and the weekly one an hour earlier. Both use fewer than 10 days ahead, so
  // they name the owner as a guest.
  const plan = { language: english, date: scene.now - 20 * HOUR_MS }
  return [
    invitation(scene, { ...plan, meeting: coffee, daysAhead: 3 }),
    invitation(scene, {
      ...plan,
      meeting: weekly,
      date: plan.date - HOUR_MS,
      daysAhead: 5,
      isOccurrence: true,
    }),
  ]
}

/**
 * Makes a single letter from a sender to the owner. Only receipts get an attachment, a PDF with a
 * generated number in its name.
 */
export const bulk = (scene: Scene, kind: 'newsletter' | 'receipt' | 'notice'): Thread => {
  const { random, owner } = scene
  const language = random.pick(scene.languages ?? LANGUAGES)
  // Typed by `kind`, so a further kind in the signature does not compile until it has a list here.
  const mails: Record<typeof kind, readonly Sent[]> = {
    newsletter: language.newsletters,
    receipt: language.receipts,
    notice: language.notices,
  }
  const { sender, subject, text } = random.pick(mails[kind])
  const date = chooseTime(scene)
  const fill = wording(random, language, date)
  const letter: Letter = {
    from: { name: sender[0], address: sender[1] },
    to: [owner],
    cc: [],
    subject: fill(subject),
    paragraphs: [fill(text), sender[0]],
    date,
    attachments: kind === 'receipt' ? [attachmentNamed(fill('{number}.pdf'), random)] : [],
  }
  return { kind, language, letters: [letter] }
}

export const createRandomThread = (scene: Scene): Thread => {
  const { random } = scene
  // One draw decides the kind: 55% conversations, 5% invitations, 20% newsletters, and 10% each
  // for receipts and notices. The limits add up, so the order of the checks matters.
  const dice = random.next()
  // Gives 1 to 9 letters, and squaring favours short exchanges: a draw of 0.5 gives 1 +
  // floor(2.25) = 3, and below a third it is a single letter.
  if (dice < 0.55) return conversation(scene, 1 + Math.floor(random.next() ** 2 * 9))
  if (dice < 0.6) return invitation(scene)
  if (dice < 0.8) return bulk(scene, 'newsletter')
  return bulk(scene, dice < 0.9 ? 'receipt' : 'notice')
}
