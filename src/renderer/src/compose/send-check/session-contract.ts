// The types by which the composer and the dialog use the review of a message.

import type { ComputedRef, ShallowRef } from 'vue'
import type { SendCheckFailureReason } from '#shared/send-check/errors.ts'
import type { SendCheckResult } from '#shared/send-check/result.ts'

export type SendCheckState =
  | 'idle'
  | 'checking'
  /** The review has ended, with findings or without. */
  | 'review'
  | 'error'
  /** The message has changed since it was reviewed. */
  | 'stale'

/** "check" is asked for by the user. "send" is part of a send, and shows nothing unless something was found. */
export type SendCheckIntent = 'check' | 'send'

/** The part of the message where the user can fix a finding. */
export type SendCheckAction = 'attachment' | 'sender' | 'recipients' | 'subject' | 'body'

export type SendCheckSession = Readonly<{
  state: Readonly<ShallowRef<SendCheckState>>
  dialogVisible: ComputedRef<boolean>
  /** Null until a review has succeeded. */
  result: Readonly<ShallowRef<SendCheckResult | null>>
  failureReason: Readonly<ShallowRef<SendCheckFailureReason | null>>
  /** Technical details that the user can pass on. May be empty. */
  failureDetail: Readonly<ShallowRef<string>>
  /** Starts a review. Returns whether the message may be sent now. */
  review(intent?: SendCheckIntent): Promise<boolean>
  /** Starts the review again with the same intent, and for the same caller of `review`. */
  retry(): void
  sendAnyway(): void
  /** Ends the review without a send. */
  cancel(): void
  /** Whether the message is still the one that was reviewed, also after the review has ended. */
  stillCurrent(): boolean
}>
