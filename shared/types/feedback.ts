import type { OpsQueueSummary } from './op-queue.ts'

export type RecentError = Readonly<{ message: string; source: string; line?: number; ts: number }>

/** How things stood in the window from which the user writes. */
export type RendererContext = Readonly<{
  route: string
  recentErrors: readonly RecentError[]
  memoryMB: number
  windowSize: Readonly<{ w: number; h: number }>
}>

/** What helps to understand a report about mail, without a word or an address of it. */
export type FeedbackMailContext = Readonly<{
  accountCount: number
  /** How many accounts each provider has. */
  providers: Readonly<Record<string, number>>
  anonAccountIds: readonly string[]
  opsQueue: OpsQueueSummary
  cacheDir?: string
  cacheDbBytes?: number
}>

export type FeedbackSubmission = Readonly<{
  content: string
  /** JPEG pictures as data URLs. */
  images: readonly string[]
  feedbackType: 'support' | 'bug_report'
  includeLogs: boolean
  /** A JPEG picture of the window in base64. It goes with the logs only. */
  screenshotBase64?: string
  rendererContext: RendererContext
  mailContext?: FeedbackMailContext
}>

export type FeedbackResult = Readonly<{
  success: boolean
  feedbackId?: string
  /** The message to show for the failure, where there is one. */
  errorKey?: string
  error?: string
  /** A report arrives without its logs when only they fail. Missing where nothing was tried. */
  logs?: 'attached' | 'failed' | 'not_requested'
  logsFailureStage?: string
}>
