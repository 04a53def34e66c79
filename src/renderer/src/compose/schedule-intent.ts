// The id of a request to schedule a message. By it the server knows a repeated request, whatever the message says by then,
// so a changed message needs another id.

import { MailIpcError } from '#renderer/mail/mail-error.ts'
import type { MailFacade } from '#renderer/mail/mail-facade.ts'
import type { ScheduledEmail } from '#shared/types/scheduled-email.ts'
import { savedSendCheckDraftVersion, type WrittenDraft } from './saved-draft-reference.ts'
import { addrArraysEqual } from './unedited-rule.ts'

type Recipients = Partial<Pick<WrittenDraft, 'to' | 'cc' | 'bcc'>>

type ScheduledMessage = Readonly<{
  subject: string
  /** Of all three fields. */
  recipients: readonly string[]
  scheduledAt: string
}>

const EARLIER_TEXT_WAITS = 'earlier_text_scheduled'

/** Lasts as long as the composer of one message. */
export const createScheduleIntent = (mail: Pick<MailFacade, 'listScheduled'>) => {
  let id: string = crypto.randomUUID()
  /** The server may have it although the request has failed. */
  let earlier: (ScheduledMessage & Readonly<{ accountId: string; version: string }>) | undefined

  const findEarlier = async (asked: ScheduledMessage & Readonly<{ accountId: string }>) => {
    const listed = await mail.listScheduled({ accountId: asked.accountId })
    const waiting = listed.filter(({ hasError }) => !hasError)
    return findScheduled(waiting, asked)
  }

  return {
    /** What a request has left at the server that seemed to fail. Null when there was none. */
    findLateSchedule: () => (earlier ? findEarlier(earlier) : null),

    /** Fails while the message waits at the server as it was before, because both would leave. */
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

/** After a time-out the server may still be at it. */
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
