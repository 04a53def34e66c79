/** One piece of text that keeps its place in the message. */
export type TranslationNode = Readonly<{ node_id: string; text: string }>

export type MailTranslateRequest = Readonly<{
  /** Made up by the window; every event of the run carries it. */
  reqId: string
  nodes: readonly TranslationNode[]
  /** Its name, not its code. */
  targetLanguage: string
  /** The beginning of the whole message as plain text. */
  emailContext?: string
  emailId: string
  accountId: string
}>

export const TRANSLATION_STATUSES = ['success', 'skipped', 'error'] as const

/** A run ends with one "done" or "error", and without any when it is cancelled. */
export type MailTranslateEvent = Readonly<{ reqId: string }> &
  (
    | Readonly<{
        type: 'progress'
        /** Whole, from 0 to 100. It never falls. */
        percent: number
        current: number
        total: number
        /** Null until the server has named them. */
        batches: number | null
        completedBatches: number
      }>
    | Readonly<{
        type: 'node'
        nodeId: string
        translatedText: string
        status: (typeof TRANSLATION_STATUSES)[number]
        error?: string
      }>
    | Readonly<{ type: 'done'; failedCount: number }>
    | Readonly<{ type: 'error'; message: string }>
  )
