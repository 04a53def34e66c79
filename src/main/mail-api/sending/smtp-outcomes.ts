/*
 * Wraps a send function, measures its duration and reports the result to telemetry, while the
 * caller still gets the returned value or the original error. A map that lives as long as the
 * reporter counts attempts per account and send intent, so another try over the other route
 * continues the count.
 */
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { classifySmtpFailure } from '../direct/classify-failure.ts'
import { MailTelemetry } from '../mail-telemetry.ts'
import { sendIntentOf } from './compose-body.ts'

type Route = Readonly<{ route: 'native' | 'server_fallback'; profile: string | null }>

/** Runs one attempt to send a message of an IMAP account over one route, and reports its result. */
export const createSmtpOutcomeReporter = () => {
  const attempts = new Map<string, number>()

  return async <Result>(data: ComposeEmailData, route: Route, send: () => Promise<Result>) => {
    const { accountId, to, cc = [], bcc = [], attachments = [] } = data
    // Messages of one account without an intent share a counter.
    const intent = `${accountId}\0${sendIntentOf(data) ?? ''}`
    const start = performance.now()
    const countAttempt = () => {
      const attempt = (attempts.get(intent) ?? 0) + 1
      attempts.set(intent, attempt)
      return {
        ...route,
        attempt,
        durationMs: performance.now() - start,
        hasAttachments: attachments.length > 0,
        recipientCount: to.length + cc.length + bcc.length,
      }
    }
    try {
      const result = await send()
      MailTelemetry.smtpSendResult({ ...countAttempt(), status: 'ok' })
      // After a failure the entry stays, so the next try is attempt 2; success starts again at 1.
      attempts.delete(intent)
      return result
    } catch (error) {
      const { status, code, classification } = classifySmtpFailure(error)
      MailTelemetry.smtpSendResult({ ...countAttempt(), status, errorCode: code, classification })
      throw error
    }
  }
}
