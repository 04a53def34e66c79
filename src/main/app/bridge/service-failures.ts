// Turns errors of services into failures with more than a message, for screens that react to the details.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { PromotionApiError } from '#main/session/promotion.ts'
import { ReferralApiError } from '#main/session/referral/referral-error.ts'
import { EMAIL_BRAIN_AGENT_NOT_READY_CODE } from '#shared/agent/skill-errors.ts'
import { messageOf } from '#shared/outside-values.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import { SendCheckError, sendCheckReasonOfMessage } from '#shared/send-check/errors.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { fail, failure, ok } from './envelope.ts'

export const referralFail = (thrown: unknown): IpcResult<never> => {
  const own = thrown instanceof ReferralApiError ? thrown : undefined
  return failure(thrown, {
    ...(own ? verdictOf(own) : unavailable(thrown, 'referral_unavailable')),
    action: own?.action ?? 'retry',
    retry_after_ms: own?.retryAfterMs ?? null,
    details: own?.details ?? null,
  })
}

export const promotionFail = (thrown: unknown): IpcResult<never> =>
  failure(
    thrown,
    thrown instanceof PromotionApiError ? verdictOf(thrown) : unavailable(thrown, 'promotion_unavailable'),
  )

/**
 * Returns the failure for an assistant that is not ready, which its screens distinguish from all others. Undefined for
 * any other error.
 */
export const emailBrainNotReadyFailure = (thrown: unknown): IpcResult<never> | undefined => {
  const code = typeof thrown === 'object' && thrown !== null && 'code' in thrown ? thrown.code : undefined
  return code === EMAIL_BRAIN_AGENT_NOT_READY_CODE ? failure(thrown, { code }) : undefined
}

/** Runs work for which the backend uses a model. */
export const answerFromModel = async <Result>(
  work: () => Promise<Result>,
): Promise<ReturnType<typeof ok<Result>> | IpcResult<never>> => {
  try {
    return ok(await work())
  } catch (error) {
    return emailBrainNotReadyFailure(error) ?? fail(error)
  }
}

/** Returns one of the reasons that the composer knows, whatever has failed. */
export const sendCheckFail = (thrown: unknown): IpcResult<never> => {
  const error =
    thrown instanceof SendCheckError
      ? thrown
      : new SendCheckError(sendCheckReasonOfMessage(messageOf(thrown)))
  const { message: code, status, requestId } = error
  return failure(error, omitUndefined({ code, status, requestId }))
}

const verdictOf = ({ code, status, retryable }: ReferralApiError | PromotionApiError) => ({
  code,
  status,
  retryable,
})

const unavailable = (thrown: unknown, code: string) => ({
  code: thrown instanceof VURaziError ? thrown.code : code,
  status: (thrown instanceof VURaziError && thrown.status) || 0,
  retryable: true,
})
