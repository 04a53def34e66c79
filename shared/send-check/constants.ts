// Categories, limits and retry times of the review of a message before it is sent.

/** Lists of rules have this order. */
export const SEND_CHECK_CATEGORIES = [
  'attachment',
  'document_mismatch',
  'missing_inline_image',
  'sender',
  'recipient',
  'missing_recipient',
  'reply_all',
  'subject_missing',
  'subject_mismatch',
  'empty_body',
  'invalid_link',
  'internal_link',
  'thread_update',
  'date_mismatch',
  'name_mismatch',
  'placeholder',
] as const

export type SendCheckCategory = (typeof SEND_CHECK_CATEGORIES)[number]

export const isSendCheckCategory = (value: unknown): value is SendCheckCategory =>
  SEND_CHECK_CATEGORIES.some(category => category === value)

export const MAX_SEND_CHECK_CUSTOM_RULES = 25
/** Limits all rules together: the built-in ones and those of the user. */
export const MAX_SEND_CHECK_RULES = SEND_CHECK_CATEGORIES.length + MAX_SEND_CHECK_CUSTOM_RULES

export const DEFAULT_SEND_CHECK_MODEL = 'zara-latest'
export const SEND_CHECK_MODELS: readonly string[] = [DEFAULT_SEND_CHECK_MODEL]

/** How often a review is tried again when the server was only busy. */
export const REVIEW_MAX_RETRIES = 1
export const REVIEW_RETRY_DELAY_MS = 600
export const REVIEW_RETRY_MAX_DELAY_MS = 3000

/** Follows the server's Retry-After within limits, since the user is waiting to send. */
export const reviewRetryDelayMs = (retryAfterMs: number | null | undefined): number =>
  Math.min(Math.max(retryAfterMs ?? 0, REVIEW_RETRY_DELAY_MS), REVIEW_RETRY_MAX_DELAY_MS)
