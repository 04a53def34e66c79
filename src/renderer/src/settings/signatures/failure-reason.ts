import { messageOf } from '#shared/outside-values.ts'
import { cutText } from '#shared/text/cut.ts'

/** Returns why something has failed, short enough for a usage event. */
export const failureReason = (error: unknown): string => cutText(messageOf(error), 80)
