// Sends Outlook drafts. The provider only confirms that it has accepted a draft, and the result appears later
// in the mailbox.

import type { SampleMessage } from '../../sample/records.ts'
import type { Mailbox } from '../mailbox.ts'
import { type Composed, storeAsSent } from './outgoing.ts'
import { createBounceReport } from './travelling-mail.ts'

/** What becomes of an accepted draft. Without a copy in Sent, the draft stays where it is. */
export type OutlookOutcome = 'copy with another id' | 'copy with the same id' | 'bounce' | 'silence'

type OutlookScript = { outcome: OutlookOutcome }

/** What becomes of the next drafts. Tests change it. */
export const outlookSends = (): OutlookScript => ({ outcome: 'copy with another id' })

/** Sends a draft. Returns the id that the application is told. */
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
  return storeAsSent(mailbox, outcome === 'copy with the same id' ? { ...copy, id: draft.id } : copy).id
}

export const deliverBounce = (
  mailbox: Mailbox,
  message: Pick<SampleMessage, 'subject' | 'messageId'>,
): SampleMessage => {
  const reason = 'Your message could not be delivered. The address was not found at the destination.'
  return mailbox.deliver(createBounceReport(message, reason, 'outlook.example'))
}
