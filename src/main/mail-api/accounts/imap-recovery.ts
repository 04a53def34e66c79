// Asks the backend whether the stored login of a paused IMAP account works again. Each time it really logs
// in, and providers lock an account after too many refused logins. So the checks get rarer, and end with a
// definite refusal.

import { getLogger } from '#main/foundation/logger.ts'
import { recordOf, wireText } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { getImapVerifyHold, type ImapVerifyHold, setImapVerifyHold } from '../direct/auth-failure-gate.ts'
import type { Transport } from '../transport/transport.ts'
import { imapAccountPath } from './paths.ts'

type Verdict =
  | Readonly<{ kind: 'verified' }>
  | Readonly<{ kind: 'refused'; reason: string }>
  | Readonly<{ kind: 'open'; outcome: string }>

const VERIFY_TIMEOUT_MS = 35_000
const BACKOFF_BASE_MS = 5 * 60_000
const BACKOFF_CAP_MS = 6 * 60 * 60_000

const log = getLogger('main')

/** Never rejects. `lastValidatedAt` is the backend's last successful login: a newer one ends the wait. */
export const _verifyImapRecovery = async (
  transport: Transport,
  accountId: string,
  lastValidatedAt: string | null,
): Promise<boolean> => {
  const validatedAt = lastValidatedAt ?? undefined
  const hold = getImapVerifyHold(accountId)
  if (hold && isWaiting(hold) && !isRevalidated(hold, validatedAt)) return false

  const failures = hold && !hold.parked ? hold.failures : 0
  const claim = { parked: false, failures, notBefore: Date.now() + BACKOFF_BASE_MS, validatedAt }
  setImapVerifyHold(accountId, claim)
  const verdict = await requestVerdict(transport, accountId)
  if (verdict.kind === 'verified') return true
  if (getImapVerifyHold(accountId) !== claim) return false

  const account = { accountId: shortHash(accountId) }
  if (verdict.kind === 'refused') {
    setImapVerifyHold(accountId, { parked: true, failures: 0, notBefore: 0, validatedAt })
    log.warn('[MailApi] IMAP recovery parked', { ...account, reason: verdict.reason })
    return false
  }
  const backoffMs = Math.min(BACKOFF_BASE_MS * 2 ** failures, BACKOFF_CAP_MS)
  setImapVerifyHold(accountId, { ...claim, failures: failures + 1, notBefore: Date.now() + backoffMs })
  log.warn('[MailApi] IMAP recovery verification unavailable', {
    ...account,
    status: verdict.outcome,
    attempt: failures + 1,
    backoffMs,
  })
  return false
}

const isWaiting = ({ parked, notBefore }: ImapVerifyHold): boolean => {
  const leftMs = notBefore - Date.now()
  // A wait longer than any back-off means that the system's clock was set back.
  return parked || (leftMs > 0 && leftMs <= BACKOFF_CAP_MS)
}

/** Whether the backend has logged in since. A text that is no date never counts. */
const isRevalidated = (hold: ImapVerifyHold, validatedAt = ''): boolean =>
  Date.parse(validatedAt) > (hold.validatedAt ? Date.parse(hold.validatedAt) : Number.NEGATIVE_INFINITY)

const requestVerdict = async (transport: Transport, accountId: string): Promise<Verdict> => {
  const client = transport._newClient({ timeout: VERIFY_TIMEOUT_MS, maxRetries: 0 })
  const sessionId = transport.auth.getSessionId()
  try {
    await client.post(transport.urlOf(imapAccountPath(accountId, '/verify')), {})
  } catch {
    return { kind: 'open', outcome: 'network' }
  }
  const open = { kind: 'open', outcome: client.ok ? 'unverified' : String(client.status) } as const
  // An answer for the user who was signed in before proves nothing.
  if (transport.auth.getSessionId() !== sessionId) return open
  const body = recordOf(client.data)
  if (client.ok && body.verified === true) return { kind: 'verified' }
  const { code, reason } = recordOf(body.detail)
  const isRefused = client.status === 401 && code === 'auth_failed'
  return isRefused ? { kind: 'refused', reason: wireText(reason, 'auth_failed') } : open
}
