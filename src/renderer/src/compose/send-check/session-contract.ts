// The review of one composer's message, as its composer and its dialog see it.

import type { ComputedRef, ShallowRef } from 'vue'
import type { SendCheckFailureReason } from '#shared/send-check/errors.ts'
import type { SendCheckResult } from '#shared/send-check/result.ts'

export type SendCheckState =
  | 'idle'
  | 'checking'
  /** The answer is there, with findings or without. */
  | 'review'
  | 'error'
  /** The message has changed since it was reviewed. */
  | 'stale'

/** Asked for by the user, or part of a send, which shows nothing unless something was found. */
export type SendCheckIntent = 'check' | 'send'

/** The part of the message that mends a finding. */
export type SendCheckAction = 'attachment' | 'sender' | 'recipients' | 'subject' | 'body'

export type SendCheckSession = Readonly<{
  state: Readonly<ShallowRef<SendCheckState>>
  dialogVisible: ComputedRef<boolean>
  /** Null until a review has succeeded. */
  result: Readonly<ShallowRef<SendCheckResult | null>>
  failureReason: Readonly<ShallowRef<SendCheckFailureReason | null>>
  /** For the user to pass on. May be empty. */
  failureDetail: Readonly<ShallowRef<string>>
  /** Whether the message may be sent now. */
  review(intent?: SendCheckIntent): Promise<boolean>
  /** With the same intent, and for the same caller of `review`. */
  retry(): void
  sendAnyway(): void
  /** Ends it without a send. */
  cancel(): void
  /** Whether the message is still the one that was reviewed, also after the review has ended. */
  stillCurrent(): boolean
}>
