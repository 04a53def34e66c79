/** Messages that stay in a filtered list although they no longer match, and as many conversations. The latest count. */
export const MAX_STICKY_IDS = 200

/** Conversations whose snooze the server tells in one answer. */
export const SNOOZE_RECONCILE_MAX_THREAD_IDS = 100

export const SNOOZE_MAX_DAYS = 365
