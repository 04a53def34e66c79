// Outlook's answer to a send only says that it has taken the message. What becomes of it shows later, in the mailbox.

import type { SampleMessage } from '../../sample/records.ts'
import type { Mailbox } from '../mailbox.ts'
import { type Composed, fileAsSent } from './outgoing.ts'
import { createBounceReport } from './travelling-mail.ts'

/** Without a Sent copy the draft stays where it is. */
export type OutlookOutcome = 'copy with another id' | 'copy with the same id' | 'bounce' | 'silence'

type OutlookScript = { outcome: OutlookOutcome }

/** What becomes of the drafts that are sent from now on. A test changes it. */
export const outlookSends = (): OutlookScript => ({ outcome: 'copy with another id' })

/** Answers the id that the sender is told. */
export const submitOutlookDraft = (
  mailbox: Mailbox,
  message: Composed,
  draft: SampleMessage,
  outcome: OutlookOutcome,
): string => {
  if (outcome === 'bounce') deliverBounce(mailbox, draft)
  if (outcome === 'bounce' || outcome === 'silence') return draft.id
  const copy = { ...message, messageId: draft.messageId }
  mailbox.remove(draft.id)
  return fileAsSent(mailbox, outcome === 'copy with the same id' ? { ...copy, id: draft.id } : copy).id
}

export const deliverBounce = (
  mailbox: Mailbox,
  message: Pick<SampleMessage, 'subject' | 'messageId'>,
): SampleMessage => {
  const reason = 'Your message could not be delivered. The address was not found at the destination.'
  return mailbox.deliver(createBounceReport(message, reason, 'outlook.example'))
}
