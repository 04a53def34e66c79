// Answers of the routes for the promotion and the referral.

import { type Answer, json, ok } from '../answers.ts'

const DAY_MS = 24 * 3_600_000
const STARTED_AT = Date.now()

/**
 * Returns a date relative to the start of this backend, so that a campaign is always running and its end does
 * not move.
 */
export const daysFromStart = (days: number): string => new Date(STARTED_AT + days * DAY_MS).toISOString()

export const campaignAnswer = (fields: object): Answer => ok({ api_version: 1, ...fields })

/** Refuses for good: the application must not repeat the request. */
export const campaignRefusal = (httpStatus: number, code: string, message: string, action = 'none'): Answer =>
  json({ status: 1, api_version: 1, error: { code, message, retryable: false, action } }, httpStatus)
