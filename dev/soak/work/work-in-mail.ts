/*
 * Gives a person one step of work: sometimes a new message is delivered and recorded first, then
 * one randomly picked action runs to its end.
 */
import type { Person } from './person.ts'
import { sortMail } from './sort-mail.ts'
import { discardDraft, sendMail, typeMail } from './write-mail.ts'

/**
 * Repeats are weights: four in ten steps sort mail.
 */
const WORK = [
  sortMail,
  sortMail,
  sortMail,
  sortMail,
  typeMail,
  typeMail,
  typeMail,
  sendMail,
  sendMail,
  discardDraft,
]

export const workInMail = async (person: Person): Promise<void> => {
  const { desk, promises, random } = person
  if (random.chance(0.15)) promises.recordDelivery(desk, await desk.deliver())
  await random.pick(WORK)(person)
}
