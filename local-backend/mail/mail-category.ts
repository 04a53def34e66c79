import type { SampleMessage } from '../sample/records.ts'

/** Whole words, as our English sample mail has them. */
const WORDS_OF_EVENTS = /\b(appointment|booking|flight|invitation|meeting|reminder|reservation|tomorrow)\b/i

export type MailCategory = 'needs_you' | 'upcoming' | 'cleanup'

/** What the assistant makes of a message. Nothing thinks here: mail that people wrote needs the user. */
export const categoryOf = ({ isBulk, invitation, subject }: SampleMessage): MailCategory => {
  if (invitation || WORDS_OF_EVENTS.test(subject)) return 'upcoming'
  return isBulk ? 'cleanup' : 'needs_you'
}
