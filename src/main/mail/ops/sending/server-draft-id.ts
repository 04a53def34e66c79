import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import type { Log } from '#shared/types/log.ts'
import type { OpsRun } from '../ops-context.ts'
import { tryOrWarn } from '../queue-log.ts'
import { findUnansweredDraft } from './unanswered-drafts.ts'

/**
 * Returns the server's id of a draft. Null also when the cache fails, which must not lose the user's message. Fails
 * only when the server is to be asked and cannot answer.
 */
export const readServerDraftId = async (
  run: OpsRun,
  log: Log,
  emailId: string | null | undefined,
  accountId: string,
): Promise<string | null> => {
  if (!emailId) return null
  const read = () => run.cache?.readServerDraftId(emailId, accountId)
  const known = await tryOrWarn(
    error => log.warn('readServerDraftId failed', { emailId, reason: error }),
    read,
  )
  return known ?? findUnansweredDraft(run, log, emailId)
}

/**
 * Like `readServerDraftId`, but null when the server is too busy to answer: the message leaves all the same, and at
 * worst its draft stays behind.
 */
export const readDraftIdForSend: typeof readServerDraftId = (...draft) =>
  readServerDraftId(...draft).catch((error: unknown) => {
    if (error instanceof MailApiError) return null
    throw error
  })
