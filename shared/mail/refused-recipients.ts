// Error text that names the recipients whom the mail server has refused. The queue stores it with the send,
// so that the UI can name them also after a restart.

import type { SendFailure } from '#shared/types/op-queue.ts'

const MARKER = 'recipients_refused:'

export const formatRecipientRefusal = (recipients: readonly string[]): string =>
  MARKER + recipients.join(', ')

/** Returns the recipients, or null for any other error. */
export const parseRecipientRefusal = (lastError: string | null): string | null =>
  lastError?.startsWith(MARKER) ? lastError.slice(MARKER.length) : null

/**
 * Lists the recipients who did not get the message while all others did. Under any other code nobody got it,
 * whatever recipients the error names.
 */
export const listRefusedRecipients = ({
  code,
  unresolvedRecipients = [],
}: Pick<SendFailure, 'code' | 'unresolvedRecipients'>): readonly string[] =>
  code === 'send_outcome_unknown' || code === 'provider_rejected'
    ? unresolvedRecipients.map(({ value }) => value).filter(value => value.trim())
    : []
