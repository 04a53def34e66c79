/*
 * Tests how results and thrown values become the envelope that a window gets. A table pairs a
 * builder and a thrown value with the exact error expected. The general builder adds only the
 * fields listed for the error's class, while the referral and promotion builders also fill in
 * defaults for errors that are not their own.
 */
import { expect, test } from 'vitest'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { PromotionApiError } from '#main/session/promotion.ts'
import { invalidResponse, ReferralApiError } from '#main/session/referral/referral-error.ts'
import { SkillsApiError } from '#shared/agent/skill-errors.ts'
import { answer, fail } from './envelope.ts'
import { emailBrainNotReadyFailure, promotionFail, referralFail } from './service-failures.ts'

/**
 * Has a url and no status: the url must not reach the window, and the absent status must not
 * appear as a key.
 */
const offline = new VURaziError('NetworkError', 'Network error', {
  code: 'ECONNRESET',
  url: 'https://x/?t=1',
})
const refused = new VURaziError('HttpStatusError', 'HTTP 503', { code: 'HTTP_503', status: 503 })
/**
 * The window is expected to get status -1 and not 429, because status is among the listed fields
 * and httpStatus is not.
 */
const throttled = new MailApiError({
  message: 'Slow down',
  code: 'rate_limited',
  httpStatus: 429,
  retryable: true,
  retryAfterMs: 5_000,
})

/**
 * Differs from the defaults in status and retryable, so a builder that overwrote a service's own
 * values would be noticed.
 */
const final = { message: 'Over', code: 'ended', status: 409, retryable: false }

test('a success always carries data', async () => {
  expect(await answer(() => {})).toEqual({ success: true, data: true })
  // Only undefined is replaced by true. Null has to survive, since it means that nothing was
  // found.
  expect(await answer(async () => null)).toEqual({ success: true, data: null })
  expect(await answer(() => '')).toEqual({ success: true, data: '' })
})

test('any thrown value becomes a message with the fields of its class, and nothing else is returned', () => {
  // What the service builders return for a foreign error: it may be retried, and its status is 0
  // unless the error has one.
  const unavailable = (message: string, code: string, status = 0) => ({
    message,
    code,
    status,
    retryable: true,
  })
  const referral = { action: 'retry', retry_after_ms: null, details: null }
  // The object without a prototype cannot be converted to text, so it covers the fallback message.
  // The plain Error with a code shows that fields of an unlisted class are dropped.
  const cases: [build: typeof fail, thrown: unknown, error: Record<string, unknown>][] = [
    [
      fail,
      Object.assign(new Error('invalid_args'), { code: 'E1', secret: 'x' }),
      { message: 'invalid_args' },
    ],
    [fail, 'cancelled', { message: 'cancelled' }],
    [fail, undefined, { message: 'undefined' }],
    [fail, Object.create(null), { message: 'unknown error' }],
    [fail, refused, { message: 'HTTP 503', code: 'HTTP_503', status: 503 }],
    [fail, offline, { message: 'Network error', code: 'ECONNRESET' }],
    [
      fail,
      new SkillsApiError('skill_exists', 409, 'Taken'),
      { message: 'Taken', code: 'skill_exists', status: 409 },
    ],
    [fail, throttled, { message: 'Slow down', code: 'rate_limited', status: -1, retryAfterMs: 5_000 }],
    [referralFail, offline, { ...unavailable('Network error', 'ECONNRESET'), ...referral }],
    [referralFail, 'odd', { ...unavailable('odd', 'referral_unavailable'), ...referral }],
    [
      referralFail,
      invalidResponse('Odd', 200),
      { ...unavailable('Odd', 'invalid_response', 200), ...referral },
    ],
    [
      referralFail,
      new ReferralApiError({ ...final, action: 'reload_overview', retryAfterMs: 5, details: { left: 0 } }),
      { ...final, action: 'reload_overview', retry_after_ms: 5, details: { left: 0 } },
    ],
    [promotionFail, new PromotionApiError(final), final],
    [promotionFail, refused, unavailable('HTTP 503', 'HTTP_503', 503)],
    [promotionFail, new Error('odd'), unavailable('odd', 'promotion_unavailable')],
  ]
  for (const [build, thrown, error] of cases) {
    // The strict comparison also fails for a key whose value is undefined.
    expect(build(thrown)).toStrictEqual({ success: false, error })
  }
})

test('only an assistant that is not ready has its own kind of failure', () => {
  const code = 'email_brain_agent_not_ready'
  expect(emailBrainNotReadyFailure(Object.assign(new Error('not yet'), { code }))).toEqual({
    success: false,
    error: { message: 'not yet', code },
  })
  // Near misses: a code of the wrong type, another code, the bare text, null, and an error that
  // has the code only as its message.
  for (const thrown of [{ code: 7 }, { code: 'other' }, code, null, new Error(code)]) {
    expect(emailBrainNotReadyFailure(thrown)).toBeUndefined()
  }
})
