// Meeting invitations in the mail of IMAP accounts. The backend reads the invitation, writes the reply and
// stores the answer; this device sends the reply through the account's own SMTP server.

import { randomUUID } from 'node:crypto'
import { getLogger } from '#main/foundation/logger.ts'
import { messageIdDomain } from '#shared/mail/message-ids.ts'
import { filledText, recordOf, type WireRecord } from '#shared/read-fields.ts'
import type {
  AttendeeStatus,
  CalendarInvitation,
  CalendarInviteImportTarget,
  InviteImport,
  InviteResponse,
} from '#shared/types/email.ts'
import { parseCalendarInvitation, parseCalendarInviteImportTarget } from '../wire/invitation.ts'
import { errorCode } from './classify-failure.ts'
import type { DecodedEmail } from './mime/decoded-email.ts'
import type { NativeImap } from './native-imap.ts'
import { NativeMailError } from './native-mail-error.ts'

/**
 * One function carries all three backend operations. `prepare` serves two callers: `enrich` sends
 * only the ICS and reads the invitation, while `respond` adds the response and also needs a
 * finished reply in the answer.
 */
export type InvitationRequest = (
  accountId: string,
  operation: 'prepare' | 'record' | 'import',
  body: WireRecord,
) => Promise<WireRecord>

type Answer = Readonly<{ emailId: string; response: AttendeeStatus; comment?: string | undefined }>
type EnrichedEmail = DecodedEmail & Readonly<{ calendarInvitation?: CalendarInvitation }>

const log = getLogger('main')

/**
 * Reading, answering and importing share the injected request function and keep no other state, so
 * each call fetches the message or receives it afresh.
 */
export class NativeCalendar {
  readonly #request: InvitationRequest

  constructor(request: InvitationRequest) {
    this.#request = request
  }

  /** Never rejects: without the backend the message opens as plain mail. */
  async enrich(email: DecodedEmail): Promise<EnrichedEmail> {
    const { accountId, calendarData: ics } = email
    // Mail without calendar data or without an account returns here unchanged and costs no
    // request.
    if (!ics || !accountId) return email
    try {
      const { invitation } = await this.#request(accountId, 'prepare', { ics })
      const calendarInvitation = parseCalendarInvitation(invitation)
      return calendarInvitation ? { ...email, calendarInvitation } : email
    } catch (error) {
      log.warn('[NativeMail] Calendar metadata unavailable', { code: errorCode(error) })
      return email
    }
  }

  /**
   * The order is read, prepare, send, record. A failure up to and including the send rejects with
   * nothing recorded, so the ledger never holds an answer whose mail failed. After the send, a
   * failure to record is only logged.
   */
  async respond(imap: NativeImap, answer: Answer, senderName = ''): Promise<InviteResponse> {
    const { emailId, response, comment } = answer
    const { account_id: accountId, email: ownAddress } = imap.credentials
    const { ics, messageId: inReplyTo } = await readInvitation(imap, emailId)
    // The prepared reply is checked completely before anything is sent, so an incomplete one
    // throws while no mail has left.
    const { uid, recurrenceId, reply } = parsePreparedReply(
      await this.#request(accountId, 'prepare', { ics, response }),
    )
    if (reply.to.toLowerCase() !== ownAddress.toLowerCase()) {
      const { to, subject } = reply
      // With the subject "Accepted: Lunch" and the comment "See you", the body is the subject, a
      // blank line and "See you". An empty comment counts as none.
      const body = comment ? `${subject}\n\n${comment}` : subject
      await imap.smtp.send(
        { to: [to], subject, body, contentType: 'plain', inReplyTo },
        `<${randomUUID()}@${messageIdDomain(ownAddress)}>`,
        refuseDownload,
        { senderName, calendarReply: Buffer.from(reply.ics) },
      )
    }
    const entry = { uid, response, message_id: emailId, recurrence_id: recurrenceId }
    const importTarget = await this.#record(accountId, entry)
    // The import is offered only when recording returned a target and the answer has no recurrence
    // id. Otherwise the spread value is falsy and adds neither field.
    return {
      message: '',
      providerUpdated: false,
      fallback: 'ics_email',
      ...(importTarget && !recurrenceId && { importAvailable: true, importTarget }),
    }
  }

  async import(imap: NativeImap, emailId: string): Promise<InviteImport> {
    const { ics } = await readInvitation(imap, emailId)
    const answer = await this.#request(imap.credentials.account_id, 'import', { ics })
    // An explicit `false` is a normal result with a reason, not an error. Anything short of `true`
    // with a filled event id, such as `true` alone, throws below instead of passing as success.
    if (answer.imported === false) return { imported: false, reason: filledText(answer.reason) ?? 'unknown' }
    const eventId = filledText(answer.event_id)
    if (answer.imported !== true || !eventId)
      throw new NativeMailError('calendar_unavailable', 'The calendar import was not confirmed')
    return { imported: true, eventId, importTarget: parseCalendarInviteImportTarget(answer.import_target) }
  }

  /**
   * Never rejects, since the organiser already has the answer. Returns the calendar into which the meeting can be
   * copied.
   */
  async #record(accountId: string, entry: WireRecord): Promise<CalendarInviteImportTarget | null> {
    try {
      const answer = await this.#request(accountId, 'record', entry)
      // Only the boolean `true` counts, so a missing flag gives null and `respond` offers no
      // import.
      return answer.import_available === true ? parseCalendarInviteImportTarget(answer.import_target) : null
    } catch (error) {
      log.warn('[NativeMail] Calendar reply sent; ledger unavailable', { code: errorCode(error) })
      return null
    }
  }
}

/**
 * Unlike `enrich`, which lets plain mail through, answering and importing cannot go on without
 * calendar data, so its absence throws.
 */
const readInvitation = async (imap: NativeImap, emailId: string) => {
  const { calendarData: ics, messageId } = await imap.read(emailId)
  if (!ics) throw new NativeMailError('invalid_request', 'The message has no calendar invitation')
  return { ics, messageId }
}

const parsePreparedReply = (answer: WireRecord) => {
  const uid = parseCalendarInvitation(answer.invitation)?.uid
  const { to, subject, ics } = recordOf(answer.reply)
  // The uid must be non-empty because the answer is recorded under it. The recurrence id may be
  // absent and is not checked.
  if (!uid || typeof to !== 'string' || typeof subject !== 'string' || typeof ics !== 'string')
    throw new NativeMailError('invalid_request', 'The calendar reply could not be prepared')
  return { uid, recurrenceId: filledText(answer.record_recurrence_id), reply: { to, subject, ics } }
}

/**
 * Passed to the send for a message that lists no attachments. If it is called all the same, it
 * rejects instead of supplying empty content.
 */
const refuseDownload = () => Promise.reject(new Error('The reply to an invitation has no attachments'))
