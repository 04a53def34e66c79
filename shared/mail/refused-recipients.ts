// Recipients whom the mail server has refused. The queue keeps them as the last error of the send, so that the UI can name
// them also after a restart.

import type { SendFailure } from '#shared/types/op-queue.ts'

const MARKER = 'recipients_refused:'

export const refusalOfRecipients = (recipients: readonly string[]): string => MARKER + recipients.join(', ')

/** Null for any other error. */
export const recipientsOfRefusal = (lastError: string | null): string | null =>
  lastError?.startsWith(MARKER) ? lastError.slice(MARKER.length) : null

/** All others have the message. Under any other code nobody has it, whomever the failure names. */
export const listRefusedRecipients = ({
  code,
  unresolvedRecipients = [],
}: Pick<SendFailure, 'code' | 'unresolvedRecipients'>): readonly string[] =>
  code === 'send_outcome_unknown' || code === 'provider_rejected'
    ? unresolvedRecipients.map(({ value }) => value).filter(value => value.trim())
    : []
