// What the routes of the promotion and of the referral have in common.

import { type Answer, json, ok } from '../answers.ts'

const DAY_MS = 24 * 3_600_000
const STARTED_AT = Date.now()

/** Counted from the start of this backend, so that a campaign always runs and its end stands still. */
export const daysFromStart = (days: number): string => new Date(STARTED_AT + days * DAY_MS).toISOString()

export const campaignAnswer = (fields: object): Answer => ok({ api_version: 1, ...fields })

/** Refuses for good: the application must not repeat the request. */
export const campaignRefusal = (httpStatus: number, code: string, message: string, action = 'none'): Answer =>
  json({ status: 1, api_version: 1, error: { code, message, retryable: false, action } }, httpStatus)
