/*
 * Loads, stores and tries out the rules of the send check on the backend. Loading and storing
 * share one path and one reader, which turns an answer into a catalog or an error with a code. A
 * preview runs under an id in the shared register of running requests, so it can be cancelled;
 * loading and storing cannot. Input is parsed before a session is required, so invalid input fails
 * without a request.
 */
import type { VURaziClient } from '#main/foundation/http/client.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import {
  parseSendCheckRuleCatalog,
  parseSendCheckRulePreviewRequest,
  parseSendCheckRulePreviewResult,
  parseSendCheckRuleSettings,
  type SendCheckRuleCatalog,
  type SendCheckRulePreviewRequest,
  type SendCheckRulePreviewResult,
  type SendCheckRuleSettings,
} from '#shared/send-check/rules.ts'
import { requireSession } from './bound-session.ts'
import type { RunningRequests } from './running-requests.ts'

const RULES_TIMEOUT_MS = 15_000

/**
 * Carries the code both as message and as property, so callers can match on either.
 */
class SendCheckRulesError extends Error {
  readonly code: string

  constructor(code: string) {
    super(code)
    this.code = code
  }
}

export const loadRules = async (backend: BackendAccess): Promise<SendCheckRuleCatalog> =>
  readCatalog(
    await requireSession(backend).ask({ method: 'GET', path: '/rules', timeoutMs: RULES_TIMEOUT_MS }),
  )

/** Returns the rules as stored, with their new revision. */
export const storeRules = async (
  backend: BackendAccess,
  settings: SendCheckRuleSettings,
): Promise<SendCheckRuleCatalog> => {
  const body = parseSendCheckRuleSettings(settings)
  return readCatalog(
    await requireSession(backend).ask({ method: 'PUT', path: '/rules', body, timeoutMs: RULES_TIMEOUT_MS }),
  )
}

/** Tests one rule on one message. */
export const previewRule = async (
  backend: BackendAccess,
  requests: RunningRequests,
  requestId: string,
  request: SendCheckRulePreviewRequest,
): Promise<SendCheckRulePreviewResult> => {
  // Must come before `run`, which would overwrite the entry of a running request with the same id.
  // Nothing is awaited in between, so two calls cannot both pass with one id.
  if (!requests.accepts(requestId)) throw new Error('invalid_send_check_request')
  const body = parseSendCheckRulePreviewRequest(request)
  const session = requireSession(backend)
  const answer = await requests.run(requestId, signal =>
    session.ask({ method: 'POST', path: '/rules/preview', body, timeoutMs: RULES_TIMEOUT_MS, signal }),
  )
  // Has to precede the general check, because 413 is not ok either and would lose its own code.
  if (answer.status === 413) throw new Error('send_check_preview_too_large')
  if (!answer.ok) throw new Error('send_check_preview_failed')
  return parseSendCheckRulePreviewResult(answer.data)
}

const readCatalog = ({ ok, status, data }: VURaziClient): SendCheckRuleCatalog => {
  if (ok) return parseSendCheckRuleCatalog(data)
  // The stored rules have moved on from the revision that the settings carry.
  if (status === 409) throw new SendCheckRulesError('send_check_rules_changed')
  throw new SendCheckRulesError(status === 422 ? 'send_check_rules_invalid' : 'send_check_rules_unavailable')
}
