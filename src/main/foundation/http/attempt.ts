import { notePressureSlowOp } from '../pressure-monitor.ts'
import { type Answer, readAnswer, readBytes } from './answer.ts'
import { Deadline } from './deadline.ts'
import type { VURaziError } from './errors.ts'
import { LONGEST_BACK_OFF_MS, parseRetryAfterMs } from './retry-delays.ts'
import { type RequestSettings, sendRequest } from './transport.ts'
import { networkError, timeoutError } from './transport-failures.ts'

export type Request = Readonly<{
  method: string
  url: string
  withAuth: boolean
  headers: Headers
  body?: RequestSettings['body']
  signal?: AbortSignal | undefined
}>

export type AttemptOptions = Readonly<{
  timeoutMs: number
  withBody: boolean
  asBytes: boolean
  /** True when another attempt follows a server error, so that nobody will read this response. */
  retriesServerErrors: boolean
}>

type Timing = Readonly<{ elapsedMs: number; isSlow: boolean }>

export type Outcome = Timing &
  (
    | Readonly<{ kind: 'answer'; answer: Answer }>
    | Readonly<{ kind: 'serverError'; status: number; retryAfterMs: number }>
    | Readonly<{ kind: 'failure'; failure: VURaziError }>
  )

const SLOW_ANSWER_MS = 3000

/** Sends a request once. Throws only when the caller has aborted it. */
export const attemptRequest = async (
  request: Request,
  settings: RequestSettings,
  { timeoutMs, withBody, asBytes, retriesServerErrors }: AttemptOptions,
): Promise<Outcome> => {
  const deadline = new Deadline(timeoutMs, request.signal)
  const onActivity = () => deadline.renew()
  const startedAt = performance.now()
  let isSlow = false
  const timing = (): Timing => ({ elapsedMs: Math.round(performance.now() - startedAt), isSlow })
  try {
    const response = await sendRequest(request.url, {
      ...settings,
      signal: deadline.signal,
      onUpload: onActivity,
    })
    deadline.renew()
    isSlow = noteWhenSlow(timing().elapsedMs)
    const retryAfterMs = parseRetryAfterMs(response.headers.get('retry-after')) ?? 0
    // The caller decides about a longer wait: somebody may be looking at a message that loads, or want new mail as soon
    // as the server is back.
    if (response.status >= 500 && retriesServerErrors && retryAfterMs <= LONGEST_BACK_OFF_MS) {
      // Once the response is read to its end, the connection can be used again during the wait.
      await readBytes(response, onActivity)
      return { kind: 'serverError', status: response.status, retryAfterMs, ...timing() }
    }
    const answer = await readAnswer(response, { withBody, asBytes, onActivity })
    return { kind: 'answer', answer, ...timing() }
  } catch (error) {
    if (request.signal?.aborted) throw request.signal.reason
    const failure = deadline.hasPassed
      ? timeoutError(request, timeoutMs, error)
      : networkError(request, error)
    return { kind: 'failure', failure, ...timing() }
  } finally {
    deadline.end()
  }
}

const noteWhenSlow = (elapsedMs: number): boolean => {
  const isSlow = elapsedMs >= SLOW_ANSWER_MS
  if (isSlow) notePressureSlowOp('http', Date.now(), elapsedMs)
  return isSlow
}
