import { messageOf } from '#shared/outside-values.ts'
import { cutText } from '#shared/text/cut.ts'

/** For usage events. */
export const failureReason = (error: unknown): string => cutText(messageOf(error), 80)
