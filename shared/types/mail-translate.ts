/** A piece of text that keeps its place in the message. */
export type TranslationNode = Readonly<{ node_id: string; text: string }>

export type MailTranslateRequest = Readonly<{
  /** An id that the window makes up. Every event of the run carries it. */
  reqId: string
  nodes: readonly TranslationNode[]
  /** Name of the language, not its code. */
  targetLanguage: string
  /** The beginning of the whole message as plain text. */
  emailContext?: string
  emailId: string
  accountId: string
}>

export const TRANSLATION_STATUSES = ['success', 'skipped', 'error'] as const

/** Events of a translation. It ends with one "done" or "error", or with neither when it is cancelled. */
export type MailTranslateEvent = Readonly<{ reqId: string }> &
  (
    | Readonly<{
        type: 'progress'
        /** A whole number from 0 to 100 that never falls. */
        percent: number
        current: number
        total: number
        /** Null until the server has told the number. */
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
