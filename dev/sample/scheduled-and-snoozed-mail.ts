// Creates the sample user's postponed mail: a snoozed conversation, one that returned this morning, and a
// message that is scheduled for tomorrow.

import type { Mailbox } from '#local-backend/mail/mailbox.ts'
import { compose, type Outgoing } from '#local-backend/mail/sending/outgoing.ts'
import { scheduledSends } from '#local-backend/mail/sending/scheduled-sends.ts'
import { snoozes } from '#local-backend/mail/snoozes.ts'
import { LUCY } from '#local-backend/sample/recent/people.ts'
import type { UserStore } from '#local-backend/store/user-store.ts'

const HOUR_MS = 3_600_000
/**
 * Both subjects must match a sample message exactly. The first message with the subject decides
 * the thread, and without one nothing is snoozed.
 */
const SLEEPING = 'Would you speak at our spring evening?'
const RETURNED = 'Internship in the summer'

export const postponeSampleMail = (store: UserStore, mailbox: Mailbox): void => {
  const { accountId, provider, owner } = mailbox
  const account = { accountId, provider, address: owner.address }
  const now = Date.now()
  // Snoozes the conversation until 08:00 three days from now and returns what `start` gives back,
  // or undefined when no message has this subject.
  const snooze = (subject: string) => {
    const threadId = mailbox.messages.find(message => message.subject === subject)?.threadId
    return threadId && store.of(snoozes).start(account, threadId, inDays(3, 8))
  }
  snooze(SLEEPING)
  const returned = snooze(RETURNED)
  // Moves the second snooze into the past and ends it. At 10:00 on a Wednesday it would run from
  // Monday 08:00 to Wednesday 08:00, and the return would be one second later.
  if (typeof returned === 'object')
    store
      .of(snoozes)
      .resurface(
        { ...returned, snoozedAt: now - 50 * HOUR_MS, snoozedUntil: now - 2 * HOUR_MS },
        now - 2 * HOUR_MS + 1000,
      )

  const asked: Outgoing = {
    to: [`${LUCY.name} <${LUCY.address}>`],
    cc: [],
    bcc: [],
    subject: 'Happy birthday!',
    body: '<p>Dear Lucy,</p><p>May your day have cake in it, and no e-mail but this one.</p><p>Mara</p>',
    content_type: 'text/html',
  }
  // Due tomorrow at 07:00 local time. The message is composed now and handed over beside the
  // request it came from.
  store
    .of(scheduledSends)
    .add({ account, dueAt: inDays(1, 7), asked, message: compose(store, mailbox, asked) })
}

/** Returns a time in this computer's time zone. */
const inDays = (days: number, hour: number): number =>
  Temporal.Now.zonedDateTimeISO().add({ days }).withPlainTime({ hour }).epochMilliseconds
