// Lets the user invite correspondents and earn credits. The server chooses the candidates, writes and sends the mail
// and counts the credits; nothing is stored here.

import type { VURaziClient } from '#main/foundation/http/client.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { getMainLocale } from '#main/foundation/translations.ts'
import { isRecord, textOf } from '#shared/outside-values.ts'
import { filledText, finiteNumber, recordOf, wireBoolean } from '#shared/read-fields.ts'
import type {
  ReferralHistoryPage,
  ReferralOverview,
  ReferralSendAnswer,
  ReferralSendRequest,
} from '#shared/types/referral.ts'
import { askBackend, type BackendAccess } from '../backend-request.ts'
import { holdSession } from '../hold-session.ts'
import { isHistoryCursor, isHistoryPage, isOverview, isSendAnswer } from './answer-checks.ts'
import { invalidRequest, invalidResponse, ReferralApiError } from './referral-error.ts'
import { aggregateSendResponses, planSend, type SendBatch } from './send-batches.ts'

type Action = 'overview' | 'history' | 'send'

const REFERRAL_PATH = '/api/vu-zodar/referral/v1'
const SEND_BATCH_TIMEOUT_MS = 60_000

const log = getLogger('main')

export class ReferralService {
  readonly #backend: BackendAccess

  constructor(backend: BackendAccess) {
    this.#backend = backend
  }

  async getOverview(): Promise<ReferralOverview> {
    const path = `${REFERRAL_PATH}/overview?locale=${encodeURIComponent(getMainLocale())}`
    return readAnswer(await askBackend(this.#backend, path), 'overview', isOverview)
  }

  async getHistoryPage(givenCursor: string): Promise<ReferralHistoryPage> {
    const cursor = textOf(givenCursor).trim()
    if (!isHistoryCursor(cursor)) throw invalidRequest('A valid invitation history cursor is required.')
    const path = `${REFERRAL_PATH}/history?cursor=${encodeURIComponent(cursor)}`
    return readAnswer(await askBackend(this.#backend, path), 'history', isHistoryPage)
  }

  /**
   * Sends the invitations in batches. If a later batch is finally refused, the result covers the earlier ones. After
   * any other failure the caller should send the same request again.
   */
  async send(request: ReferralSendRequest): Promise<ReferralSendAnswer> {
    const plan = planSend(request)
    const requireSameSession = holdSession(this.#backend.auth)
    const answers: ReferralSendAnswer[] = []
    try {
      for (const batch of plan.batches) {
        // Nobody may be invited in the name of another user who has signed in meanwhile.
        requireSameSession()
        const answer = await this.#sendBatch(batch)
        answers.push(answer)
        if (answer.state === 'processing') break
      }
    } catch (error) {
      const isFinal = error instanceof ReferralApiError && !error.retryable
      if (!isFinal || answers.length === 0) throw error
    }
    return aggregateSendResponses(answers, plan)
  }

  async #sendBatch(batch: SendBatch): Promise<ReferralSendAnswer> {
    const options = { headers: { 'Idempotency-Key': batch.client_batch_id }, timeout: SEND_BATCH_TIMEOUT_MS }
    return readAnswer(
      await askBackend(this.#backend, `${REFERRAL_PATH}/send`, batch, options),
      'send',
      isSendAnswer,
    )
  }
}

const readAnswer = <Answer>(
  { ok, status, data }: VURaziClient,
  action: Action,
  isValid: (body: unknown) => body is Answer,
): Answer => {
  if (!ok) throw readRefusal(action, status, data)
  if (!isValid(data)) throw invalidResponse(`Referral ${action} returned an invalid response.`, status)
  return data
}

const readRefusal = (action: Action, status: number, body: unknown): ReferralApiError => {
  const error = recordOf(recordOf(body).error)
  const code = filledText(error.code)
  log.warn('[Referral] Request failed', { action, status, code: code ?? 'unknown' })
  return new ReferralApiError({
    message: filledText(error.message) ?? `Referral ${action} failed.`,
    status,
    code,
    // When a gateway gives up, the invitations may still have been sent.
    retryable: wireBoolean(error.retryable) ?? status >= 500,
    action: filledText(error.action),
    retryAfterMs: finiteNumber(error.retry_after_ms),
    details: isRecord(error.details) ? error.details : undefined,
  })
}
