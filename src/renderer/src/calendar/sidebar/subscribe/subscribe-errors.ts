// Translates the server's messages about a failed subscription into texts for the user and reasons for telemetry.

import { getLogger } from '#renderer/core/logger.ts'
import { messageOf } from '#shared/outside-values.ts'

const log = getLogger('SubscribeCalendarDialog')

const KEYS = 'calendar.subscriptions.dialog'
const GENERIC = `${KEYS}.errorGeneric`

type Failure = Readonly<{ words: readonly string[]; reason: string; textKey?: string }>

/** The first failure applies whose words appear in the server's message or code. */
const FAILURES: readonly Failure[] = [
  { words: ['username or password', 'auth_failed'], reason: 'auth_failed', textKey: `${KEYS}.errorAuth` },
  {
    words: ['did not return a calendar', 'not_a_calendar'],
    reason: 'not_a_calendar',
    textKey: `${KEYS}.errorNotCalendar`,
  },
  {
    words: ['private network', 'network_policy'],
    reason: 'network_policy_blocked',
    textKey: `${KEYS}.errorPrivateNetwork`,
  },
  {
    words: ['subscriptions are not available'],
    reason: 'not_available',
    textKey: `${KEYS}.errorUnavailable`,
  },
  { words: ['not found'], reason: 'not_found' },
  { words: ['too large'], reason: 'feed_too_large' },
  { words: ['did not respond', 'timed out'], reason: 'timeout' },
  { words: ['could not be reached'], reason: 'unreachable' },
]

const findFailure = (error: unknown): Failure | undefined => {
  const message = messageOf(error).toLowerCase()
  return FAILURES.find(({ words }) => words.some(word => message.includes(word)))
}

export const errorReason = (error: unknown): string => findFailure(error)?.reason ?? 'unknown'

/** Returns the key of the message for the user. */
export const describeError = (error: unknown): string => {
  const textKey = findFailure(error)?.textKey
  if (textKey) return textKey
  const message = messageOf(error)
  // The server may quote the address that it tried, and the address of a private feed is its password.
  const reason = message.replace(/\S*[/@]\S*/g, '…')
  if (reason) log.warn('[SubscribeCalendarDialog] unmapped subscribe error reason:', reason)
  return GENERIC
}
