import { VURaziError } from '#main/foundation/http/errors.ts'
import { EMAIL_BRAIN_AGENT_NOT_READY_CODE, SkillsApiError } from '#shared/agent/skill-errors.ts'
import { isRecord, recordOf, textOf } from '#shared/outside-values.ts'
import type { WireRecord } from '#shared/read-fields.ts'

/** A response with any status. */
export type BrainAnswer = Readonly<{ ok: boolean; status: number; data: unknown }>

/** Creates the error for a refused request. */
export type Refusal = (answer: BrainAnswer) => Error

type ErrorDetail = Readonly<{ code: string; message: string }>

const NOT_READY_STATUSES: readonly number[] = [403, 404, 501]

/** Thrown when the backend has no model to ask, or none for this user. */
export class EmailBrainAgentNotReadyError extends Error {
  override readonly name = 'EmailBrainAgentNotReadyError'
  readonly code = EMAIL_BRAIN_AGENT_NOT_READY_CODE

  constructor(cause?: unknown) {
    super('inbox-brain per-row LLM endpoint is not available yet')
    if (cause instanceof Error && cause.stack) this.stack = `${this.stack}\nCaused by: ${cause.stack}`
  }
}

export const _httpStatusError =
  (label: string): Refusal =>
  ({ status, data }) => {
    const { code, message } = _extractErrorDetail(data)
    const failed = `${label} failed: HTTP ${status}`
    return new VURaziError('HttpStatusError', message ? `${failed} — ${message}` : failed, {
      code: code || 'HttpStatusError',
      status,
    })
  }

export const skillsError =
  (action: string): Refusal =>
  ({ status, data }) =>
    SkillsApiError.fromResponse(status, data, `email-skill ${action} failed (http ${status})`)

/** The refusal for requests that need a model. */
export const createModelRefusal =
  (request: string, otherwise: Refusal): Refusal =>
  answer =>
    NOT_READY_STATUSES.includes(answer.status)
      ? new EmailBrainAgentNotReadyError(new Error(`${request} HTTP ${answer.status}`))
      : otherwise(answer)

/** Whether the answer was lost, so that the backend may have made the change. */
export const isAnswerLost = (error: unknown): boolean =>
  error instanceof VURaziError && ['ConnectionTimeout', 'NetworkError'].includes(error.errorCode)

/** Whether the server no longer has the item, or has changed it. */
export const isAboutOldItem = (error: unknown): boolean =>
  error instanceof VURaziError && (error.status === 404 || error.status === 409)

/** For answers that replace what the user has, which an empty one must not do. */
export const requireContent = (answer: WireRecord, failure: string): WireRecord => {
  if (Object.keys(answer).length === 0) throw new Error(failure)
  return answer
}

/**
 * Reads why the server has refused a request. Empty when it does not say. For a malformed request it sends a list of
 * issues.
 */
export const _extractErrorDetail = (body: unknown): ErrorDetail => {
  const { detail } = recordOf(body)
  if (isRecord(detail)) return { code: textOf(detail.code), message: textOf(detail.message) }
  if (Array.isArray(detail) && detail.length > 0)
    return { code: 'validation_error', message: textOf(recordOf(detail[0]).msg) }
  return { code: '', message: textOf(detail) }
}
