import type { SampleMessage } from '../sample/records.ts'

/** Words in the subject of mail about events. Only English, like most of the sample mail. */
const WORDS_OF_EVENTS = /\b(appointment|booking|flight|invitation|meeting|reminder|reservation|tomorrow)\b/i

export type MailCategory = 'needs_you' | 'upcoming' | 'cleanup'

/** Chooses the category of a message without a model. Any mail from a person counts as needing the user. */
export const categoryOf = ({ isBulk, invitation, subject }: SampleMessage): MailCategory => {
  if (invitation || WORDS_OF_EVENTS.test(subject)) return 'upcoming'
  return isBulk ? 'cleanup' : 'needs_you'
}
