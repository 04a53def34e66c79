// The last error of a send of which the mail server has refused some recipients. The queue writes it, and the UI names them
// by it, also after a restart.

const MARKER = 'recipients_refused:'

export const refusalOfRecipients = (recipients: readonly string[]): string => MARKER + recipients.join(', ')

/** Null for any other error. */
export const recipientsOfRefusal = (lastError: string | null): string | null =>
  lastError?.startsWith(MARKER) ? lastError.slice(MARKER.length) : null
