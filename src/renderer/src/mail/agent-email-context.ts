// Describes an e-mail to the assistant: its ids, and the texts of its conversation.

import { htmlToPlain } from '#renderer/core/html/html-to-plain.ts'
import type { EmailThreadContextEntry } from '#renderer/core/ports/agent-attach-port.ts'
import type { AgentEmailRef } from '#renderer/core/ports/agent-dock.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { readTextBehindNote } from '#shared/mail/plain-note.ts'
import type { EmailRow } from '#shared/types/email.ts'

type DescribedEmail = Pick<
  EmailRow,
  'id' | 'accountId' | 'threadId' | 'conversationId' | 'accountEmail' | 'subject' | 'from'
>

export const buildAttachEmailPayload = (email: DescribedEmail): AgentEmailRef => {
  const provider = providerKindFromAccountId(email.accountId)
  // `||` lets an empty thread id fall through to the conversation id just as null does: null with
  // `c1` gives `c1`.
  return {
    subject: email.subject,
    from: email.from ?? '',
    messageId: email.id,
    threadId: email.threadId || email.conversationId || '',
    platform: provider === 'unknown' ? 'gmail' : provider,
    accountEmail: email.accountEmail ?? '',
  }
}

type ReadableEmail = Pick<EmailRow, 'from' | 'to' | 'date' | 'textBody' | 'htmlBody'>

/** The messages of the conversation that have a text, oldest first. Without any, the open e-mail alone. */
export const buildEmailThreadContext = (
  email: ReadableEmail,
  thread: readonly ReadableEmail[] = [],
): readonly EmailThreadContextEntry[] => {
  // A thread that is given replaces `email` and is not merged with it, so the open message has to
  // be in `thread` itself to be described beside the others.
  const readable = (thread.length > 0 ? thread : [email]).filter(member => plainBody(member) !== '')
  return (readable.length > 0 ? readable : [email])
    .toSorted((one, other) => timeOf(one) - timeOf(other))
    .map(toEntry)
}

const toEntry = (email: ReadableEmail): EmailThreadContextEntry => {
  const from = email.from?.trim()
  const date = email.date.trim()
  // Spreading an empty string, undefined or 0 adds no property, so blank fields are absent from
  // the entry. `body` is there even when empty.
  return {
    ...(from && { from }),
    ...(email.to?.length && { to: email.to }),
    ...(date && { date }),
    body: plainBody(email),
  }
}

const plainBody = ({ textBody, htmlBody }: ReadableEmail): string => {
  const text = textBody?.trim() ?? ''
  // The HTML goes in as a function, so it is converted only if that function is called. An empty
  // result falls back to the trimmed plain text.
  return readTextBehindNote(text, () => htmlToPlain(htmlBody ?? '')) || text
}

/**
 * An unreadable date parses to NaN, which would make the sort order unreliable. As 0 it counts as
 * 1970.
 */
const timeOf = ({ date }: ReadableEmail): number => Date.parse(date) || 0
