// Reports how long it took until a document showed, or why it did not.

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
    /** `urlRefreshed`: the file has come from a fresh address. */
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
