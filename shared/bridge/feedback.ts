import type { FeedbackMailContext, FeedbackResult, FeedbackSubmission } from '#shared/types/feedback.ts'
import { plainOperation } from './table.ts'

/** Feedback that users send to the maker. */
export const feedbackTable = {
  /** The window as a JPEG picture in base64, or null when none could be taken. */
  captureScreenshot: plainOperation<[], string | null>(),
  getMailContext: plainOperation<[], FeedbackMailContext | null>(),
  submit: plainOperation<[submission: FeedbackSubmission], FeedbackResult>(),
} as const
