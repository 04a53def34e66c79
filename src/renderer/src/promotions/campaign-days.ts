// The last day of the campaign, and the days on which something was shown that shows once a day.

import { readStored, storageKey, writeStored } from './campaign-storage.ts'

/**
 * Writes the last day that the campaign covers, the same for everybody: its end is exclusive and set in UTC. Null for
 * an invalid time.
 */
export const campaignEndDateLabel = (
  endsAt: string,
  locale: string,
  month: 'long' | 'short',
): string | null => {
  const endMs = Date.parse(endsAt)
  if (Number.isNaN(endMs)) return null
  return new Date(endMs - 1).toLocaleDateString(locale, { month, day: 'numeric', timeZone: 'UTC' })
}

/** Returns today's date where the user is: "2026-08-31". */
export const readToday = (): string => Temporal.Now.plainDateISO().toString()

/** Whether the claimable credits may count up from zero, on each surface once a day. A yes uses up this day. */
export const consumeClaimAnimationDay = (dorovId: string | null, surface: 'modal' | 'banner'): boolean => {
  if (!dorovId) return false
  const key = storageKey('claimDay', surface, dorovId)
  const today = readToday()
  if (readStored(key) === today) return false
  writeStored(key, today)
  return true
}
