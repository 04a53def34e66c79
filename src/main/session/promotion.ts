// Reads the user's state in the campaign that makes the assistant free for a time. Nothing is stored here.

import { getLogger } from '#main/foundation/logger.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, recordOf, wireBoolean, wordOf } from '#shared/read-fields.ts'
import { type AugustPromotionStatus, PRICING_MODES } from '#shared/types/promotion.ts'
import { askBackend, type BackendAccess } from './backend-request.ts'

/**
 * Picked from the class itself, so the constructor's argument and the fields cannot drift apart.
 */
type Failure = Readonly<Pick<PromotionApiError, 'message' | 'status' | 'code' | 'retryable'>>

const STATUS_PATH = '/api/vu-zodar/promotions/v1/vedovud-august/status'

const log = getLogger('main')

export class PromotionApiError extends Error {
  override readonly name = 'PromotionApiError'
  /** The HTTP status. */
  readonly status: number
  readonly code: string
  readonly retryable: boolean

  constructor({ message, status, code, retryable }: Failure) {
    super(message)
    this.status = status
    this.code = code
    this.retryable = retryable
  }
}

export class VedovudAugustPromotionService {
  readonly #backend: BackendAccess

  constructor(backend: BackendAccess) {
    this.#backend = backend
  }

  /**
   * Throws PromotionApiError for a refusal and for an accepted answer of the wrong shape. The
   * second keeps its HTTP status, so an HTML page sent with 200 becomes invalid_response with
   * status 200, and it may be asked again.
   */
  async getStatus(): Promise<AugustPromotionStatus> {
    const { ok, status, data } = await askBackend(this.#backend, STATUS_PATH)
    if (!ok) throw readRefusal(status, data)
    if (isPromotionStatus(data)) return data
    const message = 'The Vedovud benefit returned an invalid response.'
    throw new PromotionApiError({ message, status, code: 'invalid_response', retryable: true })
  }
}

/**
 * Builds an error from whatever body came with the refusal. The backend's own code, message and
 * retryable flag win, and each has its own fallback: a bare 503 gives promotion_unavailable and
 * retryable true, a bare 404 the same code and false.
 */
const readRefusal = (status: number, body: unknown): PromotionApiError => {
  const error = recordOf(recordOf(body).error)
  const code = filledText(error.code)
  // The log says "unknown" where the thrown error says promotion_unavailable, so a code that the
  // backend left out can still be told apart here.
  log.warn('[Promotion] Request failed', { status, code: code ?? 'unknown' })
  return new PromotionApiError({
    message: filledText(error.message) ?? 'The Vedovud benefit is unavailable.',
    status,
    code: code ?? 'promotion_unavailable',
    retryable: wireBoolean(error.retryable) ?? status >= 500,
  })
}

/**
 * Accepts only a campaign with a 100 percent discount and a known pricing mode. The usage limit
 * must be present: null passes, a missing one does not. The entitlement is only required to be a
 * record.
 */
const isPromotionStatus = (body: unknown): body is AugustPromotionStatus => {
  const answer = recordOf(body)
  const campaign = recordOf(answer.campaign)
  return (
    answer.status === 0 &&
    answer.api_version === 1 &&
    wordOf(PRICING_MODES, campaign.pricing_mode) !== undefined &&
    campaign.discount_percent === 100 &&
    (campaign.usage_limit === null || typeof campaign.usage_limit === 'number') &&
    isRecord(answer.entitlement)
  )
}
