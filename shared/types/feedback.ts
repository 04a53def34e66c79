import type { OpsQueueSummary } from './op-queue.ts'

export type RecentError = Readonly<{ message: string; source: string; line?: number; ts: number }>

/** State of the window from which the user writes. */
export type RendererContext = Readonly<{
  route: string
  recentErrors: readonly RecentError[]
  memoryMB: number
  windowSize: Readonly<{ w: number; h: number }>
}>

/** Facts that help to understand a report about mail, without any text or address of it. */
export type FeedbackMailContext = Readonly<{
  accountCount: number
  /** Number of accounts by provider. */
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
  /** A JPEG picture of the window in base64. Sent only together with the logs. */
  screenshotBase64?: string
  rendererContext: RendererContext
  mailContext?: FeedbackMailContext
}>

export type FeedbackResult = Readonly<{
  success: boolean
  feedbackId?: string
  /** Key of the message that the user reads, if there is one. */
  errorKey?: string
  error?: string
  /** "failed" when the report arrived without its logs. Absent when nothing was tried. */
  logs?: 'attached' | 'failed' | 'not_requested'
  logsFailureStage?: string
}>
