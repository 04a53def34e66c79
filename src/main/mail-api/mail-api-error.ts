import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  firstOf,
  recordOf,
  type WireRecord,
  wireBoolean,
  wireList,
} from '#shared/read-fields.ts'
import type { UnresolvedRecipient } from '#shared/types/compose.ts'

type OwnFields = Omit<MailApiError, keyof Error>
type Given = Readonly<{ message: string; cause?: unknown }> & {
  readonly [Name in keyof OwnFields]?: OwnFields[Name] | undefined
}

/** The error of every mail request. Unknown fields are absent. */
export class MailApiError extends Error {
  override readonly name = 'MailApiError'
  /** Status of the server's envelope, or -1 for an error found by this application. */
  readonly status: number
  readonly code?: string
  /** With 404 or 410, callers treat the mail or the cursor as gone. */
  readonly httpStatus?: number
  readonly retryAfterMs?: number
  /** Only set for an expired cursor: no full sync is allowed before `retryAfterMs` has passed. */
  readonly resyncStorm?: boolean
  readonly recommendedClientAction?: string
  readonly fromIdentitySource?: 'alias' | 'group' | 'shared' | 'unknown'
  readonly groupKind?: 'unified' | 'other'
  readonly attemptedFromAddress?: string | null
  /** False when the same request can never succeed. */
  readonly retryable?: boolean
  readonly unresolvedRecipients?: readonly UnresolvedRecipient[]
  /** Details within `code`. */
  readonly reason?: string
  readonly server?: 'imap' | 'smtp'
  /** The original text of the mail provider. */
  readonly providerMessage?: string
  /** False when the provider never saw the password. */
  readonly loginAttempted?: boolean
  /** The server's own code for what happened, where `code` only tells how the request ended. */
  readonly errorCode?: string
  readonly provider?: string
  /** The send never began, so it can be repeated under its id without delivering twice. */
  readonly retryWithSameKey?: true
  /** The gateway has answered, and no server behind it has seen the request. */
  readonly edgeNotDelivered?: true
  /** The user's own session has ended, which says nothing about the request or the account. */
  readonly signedOut?: true

  constructor({ message, cause, status = -1, ...fields }: Given) {
    super(message, cause === undefined ? undefined : { cause })
    this.status = status
    Object.assign(this, fields)
  }
}

type ProviderErrorFields = Readonly<
  Pick<MailApiError, 'errorCode' | 'retryable' | 'reason' | 'provider' | 'retryAfterMs' | 'retryWithSameKey'>
>

/**
 * Reads what an error body says about the mail provider, besides the code. A back-off in the header takes
 * precedence.
 */
export const readProviderErrorFields = (
  body: unknown,
  headerRetryAfterMs?: number | null,
): ProviderErrorFields => {
  const top = recordOf(body)
  const detail = recordOf(top.detail)
  const read = (key: string): unknown => (key in top ? top[key] : detail[key])
  return {
    errorCode: filledText(read('error_code')),
    retryable: wireBoolean(read('retryable')),
    reason: filledText(read('reason')),
    provider: filledText(read('provider')),
    retryAfterMs:
      readNonNegative(headerRetryAfterMs) ?? readNonNegative(secondsAsMs(read('retry_after_seconds'))),
    retryWithSameKey: read('retry_with_same_key') === true || undefined,
  }
}

export const secondsAsMs = (seconds: unknown): number | undefined => {
  const known = finiteNumber(seconds)
  return known === undefined ? undefined : Math.round(known * 1000)
}

const readNonNegative = (ms: number | null | undefined): number | undefined =>
  typeof ms === 'number' && ms >= 0 ? ms : undefined

/** Returns undefined when the server names none. */
export const parseUnresolvedRecipients = (value: unknown): readonly UnresolvedRecipient[] | undefined => {
  const recipients = wireList(value).flatMap(entry => {
    if (typeof entry === 'string') return parseUnresolvedRecipient(entry)
    return isRecord(entry)
      ? parseUnresolvedRecipient(firstOf(entry, 'value', 'recipient', 'token', 'name'), entry)
      : []
  })
  return recipients.length > 0 ? recipients : undefined
}

const parseUnresolvedRecipient = (
  name: unknown,
  { candidates }: WireRecord = {},
): readonly UnresolvedRecipient[] => {
  const value = typeof name === 'string' ? name.trim() : ''
  if (!value) return []
  const suggested = wireList(candidates).filter(
    (candidate): candidate is string => typeof candidate === 'string' && candidate.trim() !== '',
  )
  return [{ value, ...(suggested.length > 0 && { candidates: suggested }) }]
}
