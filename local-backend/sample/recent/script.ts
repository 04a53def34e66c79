// Turns hand-written mail into conversations, with dates relative to now.

import { attachmentNamed, toInvitationFile } from '../attachments.ts'
import { english } from '../languages/english.ts'
import type { SampleAttachment, SampleContact, SampleInvitation } from '../records.ts'
import type { Letter, Scene, Thread, ThreadKind } from '../threads.ts'

export type ScriptedLetter = Pick<Letter, 'written' | 'replyTo'> &
  Readonly<{
    /** The sender. Absent when the owner of the mailbox has written the message. */
    from?: SampleContact
    hoursAgo: number
    /** The paragraphs of the message. */
    text: readonly string[]
    files?: readonly (SampleAttachment | readonly [filename: string, kilobytes: number])[]
    isUnread?: boolean
    isStarred?: boolean
  }>

type Meeting = Pick<SampleInvitation, 'method' | 'summary' | 'location' | 'isOccurrence'> &
  Readonly<{
    workdaysAhead: number
    hour: number
    /** The hour at which the meeting was planned so far, in a message that proposes another time. */
    originalHour?: number
    /** The guests besides the owner of the mailbox. */
    guests?: readonly SampleContact[]
  }>

export type Script = Readonly<{
  subject: string
  kind?: ThreadKind
  /** The messages, the oldest first. Each is sent to everybody who writes in the conversation. */
  letters: readonly ScriptedLetter[]
  meeting?: Meeting
}>

const HOUR_MS = 3_600_000
const FRIDAY = 5

export const threadOf = (script: Script, scene: Scene): Thread => {
  const { subject, meeting, kind = meeting ? 'invitation' : 'conversation' } = script
  const { owner, now, random } = scene
  const writers = script.letters.flatMap(({ from }) => from ?? [])
  const people = new Set([owner, ...writers, ...(meeting?.guests ?? [])])
  const letters = script.letters.map(
    ({ from = owner, hoursAgo, text, files = [], ...rest }, turn): Letter => {
      const letter = {
        from,
        to: [...people].filter(person => person !== from),
        cc: [],
        subject: turn === 0 ? subject : `${english.replyPrefix}${subject}`,
        paragraphs: text,
        date: now - Math.round(hoursAgo * HOUR_MS),
        attachments: files.map(file =>
          'id' in file ? file : { ...attachmentNamed(file[0], random), size: file[1] * 1024 },
        ),
        unread: rest.isUnread ?? false,
        starred: rest.isStarred ?? false,
        ...(rest.written && { written: rest.written }),
        ...(rest.replyTo && { replyTo: rest.replyTo }),
      }
      if (!meeting) return letter
      const invitation = invitationOf(meeting, scene)
      const file = toInvitationFile(attachmentNamed('invite.ics', random), invitation, letter)
      return { ...letter, invitation, attachments: [...letter.attachments, file] }
    },
  )
  return { kind, language: english, letters, place: 'inbox' }
}

/**
 * Creates the invitation of a message. Its time is in this computer's time zone, so that no meeting is in the
 * middle of the night.
 */
const invitationOf = (
  { workdaysAhead, hour, originalHour, guests, ...meeting }: Meeting,
  { now, random }: Scene,
): SampleInvitation => {
  let start = Temporal.Instant.fromEpochMilliseconds(now)
    .toZonedDateTimeISO(Temporal.Now.timeZoneId())
    .withPlainTime({ hour })
  for (let workdays = 0; workdays < workdaysAhead; ) {
    start = start.add({ days: 1 })
    if (start.dayOfWeek <= FRIDAY) workdays++
  }
  const startsAt = start.epochMilliseconds
  return {
    ...meeting,
    uid: `${random.hex(24)}@sample.example`,
    startsAt,
    endsAt: startsAt + HOUR_MS,
    ...(originalHour !== undefined && {
      originalStartsAt: start.withPlainTime({ hour: originalHour }).epochMilliseconds,
    }),
  }
}
