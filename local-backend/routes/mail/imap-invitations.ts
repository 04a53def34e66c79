// Handles invitations in mail that a device has read from an IMAP server. The device sends the reply itself.

import { z } from 'zod'
import { isSameMailbox, sameEmail } from '#shared/mail/addresses.ts'
import { type Answer, ok } from '../../answers.ts'
import { openCalendar } from '../../calendar/calendar-route.ts'
import { findAccount } from '../../mail/accounts.ts'
import { noSuchImapAccount, setupFailure } from '../../mail/imap/setup-failures.ts'
import { InviteResponse, replySubject } from '../../mail/invitation-answers.ts'
import type { InvitationFile } from '../../mail/invitation-file.ts'
import type { MailAccount } from '../../mail/mail-account.ts'
import { type RouteRequest, userRoute } from '../../router.ts'
import { keptRecords } from '../../store/kept.ts'
import type { UserStore } from '../../store/user-store.ts'

/**
 * The user's answers to a meeting: to the meeting or series as a whole, and to single dates by their
 * recurrence id.
 */
type Responses = Readonly<{
  series?: InviteResponse
  occurrences: Readonly<Record<string, InviteResponse>>
  /** The version of the meeting that each answer was given to. Uses the same ids, and "" for the series. */
  versions?: Readonly<Record<string, number>>
  meetings?: Readonly<Record<string, string>>
}>

const OfFile = z.object({ ics: z.string() })
const Prepare = OfFile.extend({ response: InviteResponse.optional() })
const Entry = z.object({
  uid: z.string().min(1),
  response: InviteResponse,
  message_id: z.string(),
  recurrence_id: z.iso.datetime().optional(),
})

/**
 * Accepts only a single address: an invitation comes from a stranger, and must not make the reply go to
 * several people.
 */
const ONE_ADDRESS = /^[^@,;:()"]+@[^@,;:()"]+$/

const ledger = keptRecords<Responses>('invitation-responses')
const ledgerKey = (accountId: string, uid: string | null): string => JSON.stringify([accountId, uid])

/**
 * The version of the meeting in each prepared reply. The device does not name it when it records the answer
 * later.
 */
const preparedMeetings = (): Map<string, Readonly<{ version: number; meeting: string }>> => new Map()
const replyKey = (accountId: string, uid: string | null, recurrenceId = ''): string =>
  JSON.stringify([accountId, uid, recurrenceId])

const calendarRoute = (
  operation: string,
  answer: (request: RouteRequest, store: UserStore, account: MailAccount) => Answer | Promise<Answer>,
) =>
  userRoute(
    `POST /api/vu-zodar/mailbox/imap-smtp/accounts/{accountId}/calendar/${operation}`,
    (request: RouteRequest, store) => {
      const account = findAccount(store, request.parameters.accountId ?? '')
      return account?.provider === 'imap' ? answer(request, store, account) : noSuchImapAccount()
    },
  )

/**
 * Finds the address at which the user was invited, which the reply has to name. Mail to "ada+work" also
 * reaches the mailbox "ada".
 */
const invitedAddress = ({ attendees }: InvitationFile['record'], address: string): string => {
  const addresses = attendees.map(({ email }) => email)
  if (addresses.some(email => sameEmail(email, address))) return address
  return addresses.find(email => isSameMailbox(email.replace(/\+[^@]*/, ''), address)) ?? address
}

const whenAndWhere = (record: InvitationFile['record']): string =>
  JSON.stringify([record.start_time, record.end_time, record.recurrence_rule, record.location])

const withResponses = (store: UserStore, account: MailAccount, { record, recurrenceId }: InvitationFile) => {
  const known = store.of(ledger).get(ledgerKey(account.accountId, record.uid))
  /** An answer no longer counts when the organiser has changed the time or place since. */
  const isOutdated = (id: string): boolean =>
    record.sequence > (known?.versions?.[id] ?? Infinity) && known?.meetings?.[id] !== whenAndWhere(record)
  const series = isOutdated('') ? undefined : known?.series
  const occurrence = recurrenceId && !isOutdated(recurrenceId) ? known?.occurrences[recurrenceId] : undefined
  // The status in a reply is that of its sender, so the user's own answer must not replace it.
  const ownStatus = record.responder ? undefined : (occurrence ?? series)
  const ownAddress = invitedAddress(record, account.address)
  return {
    ...record,
    attendees: record.attendees.map(attendee =>
      ownStatus && sameEmail(attendee.email, ownAddress) ? { ...attendee, status: ownStatus } : attendee,
    ),
    user_response_status: series,
    occurrence_response_status: occurrence,
  }
}

export default [
  calendarRoute('prepare', async (request, store, account) => {
    const { ics, response } = request.readBody(Prepare)
    const { readInvitationFile, writeReply } = await import('../../mail/invitation-file.ts')
    const file = readInvitationFile(ics)
    if (!file) return setupFailure(422, 'invalid_request', 'The invitation cannot be read')
    const isComing = response && response !== 'DECLINED'
    if (file.record.start_time && (isComing || file.record.method === 'CANCEL'))
      (await openCalendar(store)).updateMailboxCopy(account.accountId, file)
    const invitation = withResponses(store, account, file)
    if (!response) return ok({ invitation })

    const to = invitation.organizer?.email ?? ''
    if (!ONE_ADDRESS.test(to))
      return setupFailure(422, 'invalid_request', 'The invitation names no organizer')
    const subject = replySubject(response, invitation.summary ?? '')
    const { record, recurrenceId } = file
    const reply = { to, subject, ics: writeReply(file, invitedAddress(record, account.address), response) }
    const answered = { version: record.sequence, meeting: whenAndWhere(record) }
    store.of(preparedMeetings).set(replyKey(account.accountId, record.uid, recurrenceId), answered)
    return ok({ invitation, reply, record_recurrence_id: file.recurrenceId })
  }),

  calendarRoute('record', async (request, store, { accountId }) => {
    const { uid, response, recurrence_id: recurrenceId } = request.readBody(Entry)
    const key = ledgerKey(accountId, uid)
    const known = store.of(ledger).get(key)
    const answered = store.of(preparedMeetings).get(replyKey(accountId, uid, recurrenceId))
    const versions = answered ? { [recurrenceId ?? '']: answered.version } : {}
    const meetings = answered ? { [recurrenceId ?? '']: answered.meeting } : {}
    const responses = recurrenceId
      ? {
          ...known,
          occurrences: { ...known?.occurrences, [recurrenceId]: response },
          versions: { ...known?.versions, ...versions },
          meetings: { ...known?.meetings, ...meetings },
        }
      : { series: response, occurrences: {}, versions, meetings }
    store.of(ledger).set(key, responses)
    const isComing = response !== 'DECLINED' && !recurrenceId
    const target = isComing && (await openCalendar(store)).offerMailboxImport(accountId, uid)
    return ok({ import_available: Boolean(target), ...(target && { import_target: target }) })
  }),

  calendarRoute('import', async (request, store, { accountId }) => {
    const { ics } = request.readBody(OfFile)
    const { readInvitationFile } = await import('../../mail/invitation-file.ts')
    const file = readInvitationFile(ics)
    if (!file?.record.start_time) return setupFailure(422, 'invalid_request', 'The invitation cannot be read')
    return ok((await openCalendar(store)).importIntoMailboxCalendar(accountId, file))
  }),
]
