// Reports in usage events how long a document took to show, or why it failed.

import { agentTelemetry } from '#renderer/core/telemetry/agent-telemetry.ts'
import { AgentFileFetchError } from '../fetch-file.ts'

export type DocumentType = 'pdf' | 'docx'

export const startPreviewLoad = (type: DocumentType, retry: boolean) => {
  const startedAt = Date.now()
  agentTelemetry.filePreviewStarted({ type, retry })
  const describe = (urlRefreshed: boolean) => ({
    type,
    retry,
    durationMs: Date.now() - startedAt,
    urlRefreshed,
  })

  return {
    /** `urlRefreshed`: the file had to be loaded from a new address. */
    succeeded(urlRefreshed = false): void {
      agentTelemetry.filePreviewSucceeded(describe(urlRefreshed))
    },

    failed(error: unknown, urlRefreshed?: boolean): void {
      const isFetchError = error instanceof AgentFileFetchError
      agentTelemetry.filePreviewFailed({
        ...describe(urlRefreshed ?? (isFetchError && error.afterRefresh)),
        reason: isFetchError ? error.reason : 'render',
        status: isFetchError ? error.status : 0,
      })
    },
  }
}
