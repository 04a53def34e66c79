/*
 * Sends a message to the send check and returns the parsed result, or throws an error that says
 * why there is none. `reviewMessage` is the entry: it runs the loop of requests and translates
 * what the loop throws. The loop repeats only after a busy status, and waits through the `wait`
 * that the caller supplies. Cancelling takes precedence over other failures, both during a request
 * and during the wait.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { REVIEW_MAX_RETRIES, reviewRetryDelayMs } from '#shared/send-check/constants.ts'
import type { SendCheckInput } from '#shared/send-check/draft.ts'
import { isBusyStatus, SendCheckError, sendCheckReasonOfStatus } from '#shared/send-check/errors.ts'
import { parseSendCheckResult, type SendCheckResult } from '#shared/send-check/result.ts'
import { type BoundSession, cancelled } from './bound-session.ts'

/**
 * Applies to each attempt, so a repeated request and the wait before it can take longer in total.
 */
const REVIEW_TIMEOUT_MS = 25_000
const log = getLogger('main')

export type Delay = (ms: number, signal: AbortSignal) => Promise<void>

/**
 * An aborted timer rejects with an error of its own, which is replaced so that callers see the
 * same cancellation as from a request.
 */
export const delay: Delay = async (ms, signal) => {
  try {
    await pause(ms, undefined, { signal })
  } catch {
    throw cancelled()
  }
}

/** Repeats the request once if the server is busy. */
export const reviewMessage = async (
  session: BoundSession,
  message: SendCheckInput & Readonly<{ model: string }>,
  { signal, wait }: Readonly<{ signal: AbortSignal; wait: Delay }>,
): Promise<SendCheckResult> => {
  try {
    return await askUntilAnswered(session, message, { signal, wait })
  } catch (error) {
    // Comes first, because an abort or a sign-out can itself make the request fail, and that must
    // not be reported as a network problem.
    if (session.isOver(signal)) throw cancelled()
    throw error instanceof VURaziError ? transportFailure(error) : error
  }
}

/**
 * The first attempt is number 0, so at most `REVIEW_MAX_RETRIES` + 1 requests are sent. The loop
 * ends only by a result or an error.
 */
const askUntilAnswered: typeof reviewMessage = async (session, message, { signal, wait }) => {
  for (let attempt = 0; ; attempt += 1) {
    const answer = await session.ask({ method: 'POST', body: message, timeoutMs: REVIEW_TIMEOUT_MS, signal })
    if (answer.ok) return readResult(answer.data)
    const { status, requestId, retryAfterMs } = answer
    // A status that is not busy fails at once, since only a busy server is asked again.
    if (attempt === REVIEW_MAX_RETRIES || !isBusyStatus(status))
      throw new SendCheckError(sendCheckReasonOfStatus(status), { status, requestId })
    const waitMs = reviewRetryDelayMs(retryAfterMs)
    log.info('[SendCheck] retrying', { status, attempt: `${attempt + 1}/${REVIEW_MAX_RETRIES}`, waitMs })
    await wait(waitMs, signal)
  }
}

/**
 * Logs the number of findings and not their content. An error of the parser goes on to
 * `reviewMessage`.
 */
const readResult = (body: unknown): SendCheckResult => {
  const result = parseSendCheckResult(body)
  const { model, findings, durationMs } = result
  log.info('[SendCheck] completed', { model, findings: findings.length, durationMs })
  return result
}

/**
 * A timeout and a lost connection get reasons of their own, while an error about an HTTP status is
 * passed on unchanged.
 */
const transportFailure = (error: VURaziError): Error => {
  switch (error.errorCode) {
    case 'ConnectionTimeout':
      return new SendCheckError('timeout')
    case 'NetworkOffline':
    case 'NetworkError':
      return new SendCheckError('network')
    case 'HttpStatusError':
      return error
  }
}
