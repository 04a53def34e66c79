/** Messages that stay in a filtered list although they no longer match, and as many conversations. The latest count. */
export const MAX_STICKY_IDS = 200
