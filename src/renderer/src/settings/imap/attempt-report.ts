// Reports one attempt to connect an IMAP account, in the log and with usage events.

import { getLogger } from '#renderer/core/logger.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { MailIpcError } from '#renderer/mail/mail-error.ts'
import type { ImapProfile } from '#shared/mail/imap-profiles.ts'
import { messageOf } from '#shared/outside-values.ts'
import { failedServerOf } from './connect-errors.ts'
import type { ImapConnectDiscoveryState, ImapConnectSnapshot } from './connect-flow-types.ts'

type Attempt = Readonly<{ profile: ImapProfile; attemptNumber: number }>

const log = getLogger('Settings')

/** Reports that an attempt begins. The returned functions report how it ends. */
export const reportAttempt = (
  { profile, attemptNumber: attempt_number }: Attempt,
  { isReconnect, discovery }: ImapConnectSnapshot,
) => {
  const startedAt = Date.now()
  const flow = { profile, is_reconnect: isReconnect }
  const attempt = { ...flow, attempt_number, ...describeDiscovery(discovery) }
  const timed = () => ({ ...attempt, duration_ms: Date.now() - startedAt })
  mailTelemetry.imapConnectStarted(attempt)

  return {
    succeeded: (): void => mailTelemetry.imapConnectSucceeded(timed()),

    /** `pauseReason` tells why the user cannot try again for now. */
    failed(error: unknown, pauseReason: ImapConnectSnapshot['pauseReason']): void {
      const failure = error instanceof MailIpcError ? error : undefined
      const { code, reason, server } = failure ?? {}
      log.error(
        `[Settings] connectImapSmtp failed profile:${profile} code:${code ?? '-'} cause:${reason ?? '-'}`,
        `server:${server ?? '-'} message:${messageOf(error) || '-'}`,
      )
      const cause = { reason, server: failedServerOf(failure ?? {}) }
      mailTelemetry.imapConnectFailed({ ...timed(), ...cause, error_code: code ?? 'unknown' })
      if (pauseReason === 'rate_limited')
        mailTelemetry.imapConnectRateLimited({ ...flow, error_code: code ?? 'connect_rate_limited' })
      else if (pauseReason)
        mailTelemetry.imapConnectPaused({ ...flow, attempt_number, error_code: code ?? 'auth_failed' })
    },
  }
}

/** Describes how the servers in the form were found. */
const describeDiscovery = ({ status, result, applied }: ImapConnectDiscoveryState) =>
  status === 'done' && result
    ? { discovery_kind: result.kind, discovery_source: (applied && result.imap?.source) || 'none' }
    : {}
