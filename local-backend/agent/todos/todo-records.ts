/*
 * Defines the shape of a to-do and builds the ones that are about a message. The message supplies
 * ids, dates and metadata, and the caller's details are laid over these defaults.
 */
import type { Mailbox } from '../../mail/mailbox.ts'
import type { SampleMessage } from '../../sample/records.ts'

export type TodoStatus = 'active' | 'completed' | 'dismissed' | 'stale'

/** A to-do as the agent's API sends it. */
export type SuggestedTodo = Readonly<
  Record<string, unknown> & {
    id: string
    kind: string
    category: string
    text: string
    status: TodoStatus
    first_seen_at: string
    updated_at: string
    metadata: Readonly<Record<string, string | undefined>>
  }
>

type Details = Partial<SuggestedTodo> & Pick<SuggestedTodo, 'text'>

/** Creates a to-do about a message. */
export const todoOfMail = (
  { provider, owner }: Pick<Mailbox, 'provider' | 'owner'>,
  message: SampleMessage,
  details: Details,
): SuggestedTodo => {
  const { id, threadId, from, subject, snippet } = message
  const date = new Date(message.date).toISOString()
  // Order matters: details replace the defaults above them, but `metadata` comes after and is
  // merged key by key, so a caller can add one key without losing the message ids.
  return {
    id: `mail-${id}`,
    kind: 'mail',
    category: 'needs_you',
    status: 'active',
    first_seen_at: date,
    updated_at: date,
    processed_thread_ts: date,
    ...details,
    metadata: {
      from: `${from.name} <${from.address}>`,
      subject,
      date,
      snippet,
      message_id: id,
      email_id: id,
      thread_id: threadId,
      account_email: owner.address,
      platform: provider,
      ...details.metadata,
    },
  }
}
