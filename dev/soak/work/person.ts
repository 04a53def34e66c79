// Somebody who works in one mailbox until the application dies.

import type { SeededRandom } from '#tests/support/seeded-random.ts'
import type { World } from '../world.ts'
import type { Desk } from './desks.ts'
import type { Promises } from './promises.ts'
import { sortMail } from './sort-mail.ts'
import { discardDraft, sendMail, typeMail } from './write-mail.ts'

export type Person = Readonly<{ world: World; desk: Desk; promises: Promises; random: SeededRandom }>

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

export const workUntil = async (person: Person, isOver: () => boolean): Promise<void> => {
  const { desk, promises, random } = person
  while (!isOver()) {
    if (random.chance(0.15)) promises.noteDelivery(desk, await desk.deliver())
    await random.pick(WORK)(person)
    promises.answeredCalls++
  }
}
