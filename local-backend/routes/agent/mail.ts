// Requests of the agent's home about mail. They use other names than the mail API.

import { z } from 'zod'
import { ok } from '../../answers.ts'
import { openCalendar } from '../../calendar/calendar-route.ts'
import { PLATFORMS } from '../../calendar/calendars.ts'
import { occurrencesWithin, spanOf, wholeEvent } from '../../calendar/occurrences.ts'
import { findMailbox, inMailbox, OfMailbox } from '../../mail/asked-mailbox.ts'
import { notConnected } from '../../mail/missing-account.ts'
import { userRoute } from '../../router.ts'

const EMAILS = '/api/vu-zodar/emails'
const DAY_MS = 86_400_000

const Invited = z.object({ email: z.string(), message_id: z.string(), thread_id: z.string().optional() })

/**
 * Finding nothing is an ordinary answer and no error. The reason tells a mail without an
 * invitation from an invitation whose event is not in the calendars.
 */
const notFound = (reason: string) => ok({ found: false, reason })

export default [
  /** Finds the event to which a message or another one of its conversation invites. */
  userRoute(`POST ${EMAILS}/resolve-calendar-event`, async (request, store) => {
    const { email, message_id: messageId, thread_id: threadId } = request.readBody(Invited)
    const mailbox = findMailbox(store, { email })
    if (!mailbox) return notConnected()
    const message = mailbox.find(messageId)
    // The thread id from the request goes before the one of the message. `toReversed` returns a
    // copy, so the mailbox's own list keeps its order.
    const thread = mailbox.thread(threadId ?? message?.threadId ?? '').toReversed()
    // The message that was asked about comes first, so its own invitation wins over those of the
    // conversation, which is searched from its end. `message` is undefined when the id is unknown,
    // and the thread can still give a result.
    const invitation = [message, ...thread].find(one => one?.invitation)?.invitation
    if (!invitation) return notFound('no_invitation')
    const { calendars } = await openCalendar(store)
    const event = calendars.findMeeting(mailbox.accountId, invitation.uid)
    if (!event) return notFound('event_not_found')
    const { startsAt } = invitation
    // Searches the 24 hours from the invited start, so that a series gives the date meant by the
    // invitation and not its first one. If no occurrence falls into that day, for example because
    // the event was moved, the whole event is used.
    const [date = wholeEvent(event)] = occurrencesWithin(event, startsAt, startsAt + DAY_MS)
    // Remembered only when the invitation is not limited to a single occurrence.
    if (!invitation.isOccurrence) calendars.invitedSeries.add(date.id)
    const { startMs, endMs } = spanOf(date)
    return ok({
      found: true,
      event_id: date.id,
      provider: PLATFORMS[mailbox.provider],
      account: mailbox.owner.address,
      summary: date.title,
      start_time: new Date(startMs).toISOString(),
      end_time: new Date(endMs).toISOString(),
    })
  }),

  userRoute(`POST ${EMAILS}/list-folders`, (request, store) =>
    inMailbox(store, request.readBody(OfMailbox), ({ folders }) =>
      ok({
        folders: folders.map(({ id, name, wellKnownName }) => ({ id, name, well_known_name: wellKnownName })),
      }),
    ),
  ),
]
