// The id of a request to schedule a message. The server recognises a repeated request by it, whatever the message says
// by then, so a changed message needs another id.

import { MailIpcError } from '#renderer/mail/mail-error.ts'
import type { MailFacade } from '#renderer/mail/mail-facade.ts'
import type { ScheduledEmail } from '#shared/types/scheduled-email.ts'
import { savedSendCheckDraftVersion, type WrittenDraft } from './saved-draft-reference.ts'
import { addrArraysEqual } from './unedited-rule.ts'

type Recipients = Partial<Pick<WrittenDraft, 'to' | 'cc' | 'bcc'>>

type ScheduledMessage = Readonly<{
  subject: string
  /** Everybody in To, Cc and Bcc. */
  recipients: readonly string[]
  scheduledAt: string
}>

const EARLIER_TEXT_WAITS = 'earlier_text_scheduled'

/** Gives the requests of one composer their ids. */
export const createScheduleIntent = (mail: Pick<MailFacade, 'listScheduled'>) => {
  let id: string = crypto.randomUUID()
  /** The last request. The server may hold its message although the request has failed. */
  let earlier: (ScheduledMessage & Readonly<{ accountId: string; version: string }>) | undefined

  const findEarlier = async (asked: ScheduledMessage & Readonly<{ accountId: string }>) => {
    const listed = await mail.listScheduled({ accountId: asked.accountId })
    const waiting = listed.filter(({ hasError }) => !hasError)
    return findScheduled(waiting, asked)
  }

  return {
    /** Looks for the message of a request that seemed to fail. Null when there was no request. */
    findLateSchedule: () => (earlier ? findEarlier(earlier) : null),

    /**
     * The id for this request. Rejects while the server still holds the message as it was before, because both would
     * leave.
     */
    async idFor(message: WrittenDraft, scheduledAt: string): Promise<string> {
      const { accountId, subject } = message
      const version = `${scheduledAt} ${savedSendCheckDraftVersion(message)}`
      if (earlier && earlier.version !== version) {
        if (await findEarlier(earlier))
          throw new MailIpcError({ message: 'An earlier text is scheduled', code: EARLIER_TEXT_WAITS })
        id = crypto.randomUUID()
      }
      earlier = { accountId, subject, recipients: recipientsOf(message), scheduledAt, version }
      return id
    },
  }
}

/** Codes of failures after which the server may have scheduled the message all the same. */
const UNCERTAIN: readonly unknown[] = ['ETIMEDOUT', 'schedule_outcome_unknown', EARLIER_TEXT_WAITS]

/** Whether the user has to look at the scheduled mail before another try. */
export const mayBeScheduled = (error: unknown): boolean =>
  error instanceof MailIpcError && UNCERTAIN.includes(error.code)

export const findScheduled = (
  waiting: readonly ScheduledEmail[],
  { subject, recipients, scheduledAt }: ScheduledMessage,
): ScheduledEmail | undefined =>
  waiting.find(
    email =>
      email.subject === subject &&
      Date.parse(email.scheduledAt) === Date.parse(scheduledAt) &&
      addrArraysEqual(recipientsOf(email), recipients),
  )

export const recipientsOf = ({ to = [], cc = [], bcc = [] }: Recipients): readonly string[] => [
  ...to,
  ...cc,
  ...bcc,
]
