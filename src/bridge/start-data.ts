import type { StartValues } from '#shared/bridge/vedovud-bridge.ts'
import type { EmailDetailInit } from '#shared/types/window-start.ts'

/**
 * Reads what the main process gives a new window. Incomplete data counts as missing: the window then says so, where
 * half of the data would leave it empty.
 */
export const readStartData = (values: Partial<StartValues>) => ({
  attachmentPreviewInit: values.attachmentPreviewInit ?? null,
  emailDetailInit: readEmailDetail(values.emailDetailInit),
})

const readEmailDetail = (given: Partial<EmailDetailInit> | null | undefined): EmailDetailInit | null => {
  const { accountId, emailId, threadId, folderId } = given ?? {}
  if (typeof accountId !== 'string' || typeof emailId !== 'string') return null
  return { accountId, emailId, threadId: textOrNull(threadId), folderId: textOrNull(folderId) }
}

const textOrNull = (value: unknown): string | null => (typeof value === 'string' && value ? value : null)
