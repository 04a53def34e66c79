import type { ComposeAttachmentRef } from './compose.ts'

/** A message that waits on the server for its time, with all that is needed to make a draft of it again. */
export type ScheduledEmail = Readonly<{
  scheduledActionId: string
  accountId: string | null
  accountEmail: string | null
  /** Another address of the user as the sender. Null for the account's own. */
  fromAddress: string | null
  platform: string | null
  /** ISO text in UTC. Empty when the server sends no time. */
  scheduledAt: string
  /** In lower case. */
  status: string | null
  subject: string
  snippet: string
  body: string
  contentType: 'plain' | 'html'
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  threadId: string | null
  conversationId: string | null
  inReplyTo: string | null
  references?: readonly string[]
  replyToMessageId: string | null
  forwardFromMessageId: string | null
  isReplyAll: boolean
  attachments: readonly ComposeAttachmentRef[]
  hasAttachments: boolean
  hasError: boolean
  needsReauth: boolean
  errorReason: string | null
}>

export type ScheduleResult = Readonly<{ scheduledActionId: string; scheduledAt: string; platform: string }>

/** Result of a cancellation. After "error" the send may still be scheduled. */
export type CancelScheduledOutcome =
  | 'cancelled'
  | 'gone'
  | 'alreadySent'
  | 'alreadyCancelled'
  | 'sendingNow'
  | 'sendFailed'
  | 'notCancelableOther'
  | 'error'

/** `email` is the row as it was listed. */
export type CancelScheduledRequest = Readonly<{
  accountId: string
  scheduledActionId: string
  email?: ScheduledEmail | null
}>

export type CancelScheduledResult =
  | Readonly<{
      outcome: 'cancelled'
      email: ScheduledEmail | null
      /** Set when the message could not be put back into Drafts. Another cancel tries that again. */
      retreatFailed?: true
    }>
  | Readonly<{
      outcome: 'sendFailed'
      /** Set when the text has gone back into Drafts all the same. */
      isInDrafts?: true
    }>
  | Readonly<{ outcome: Exclude<CancelScheduledOutcome, 'cancelled' | 'sendFailed'> }>
