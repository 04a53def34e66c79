// A review is asked for again when the server was only busy.

export const REVIEW_MAX_RETRIES = 1
export const REVIEW_RETRY_DELAY_MS = 600
export const REVIEW_RETRY_MAX_DELAY_MS = 3000

/** Follows the server's Retry-After, but a user who waits to send gets an answer soon. */
export const reviewRetryDelayMs = (retryAfterMs: number | null | undefined): number =>
  Math.min(Math.max(retryAfterMs ?? 0, REVIEW_RETRY_DELAY_MS), REVIEW_RETRY_MAX_DELAY_MS)
