// Watches the lists during a random day: mail that the user has seen must never vanish or be in two places.

import { setTimeout as pause } from 'node:timers/promises'
import { endChangeProtection } from './compare-day.ts'
import type { Day } from './open-day.ts'
import { isWritten, PLACES, type Place } from './servers.ts'

/** How long a difference may last. A move by another device arrives as two separate changes. */
const LIMIT_MS = 1500
const LOOK_PAUSE_MS = 50

/**
 * Whether a message may be in only one of these places. Gmail's labels can be combined, except for trash and
 * spam.
 */
const areExclusive = (places: readonly Place[], isGmail: boolean): boolean =>
  !isGmail ||
  places.some(place => place === 'trash' || place === 'spam') ||
  (places.includes('inbox') && places.includes('archive'))

export const watchMail = (day: Day) => {
  const seen = new Set<string>()

  const findFaults = async (): Promise<readonly string[]> => {
    const placesOf = new Map<string, Place[]>()
    for (const place of PLACES)
      for (const { subject = '' } of await day.list(place)) placesOf.getOrInsert(subject, []).push(place)
    // Moved mail appears in its new folder only after the server has moved it.
    const { queued, running } = await day.stores().opQueueStorage.countByStatus()
    const lost = queued + running > 0 ? [] : [...seen].filter(subject => !placesOf.has(subject))
    const doubled = [...placesOf].filter(
      ([, places]) => places.length > 1 && areExclusive(places, day.provider === 'gmail'),
    )
    // Mail that the user has written is left out, because it may return to Drafts or Sent.
    for (const subject of placesOf.keys()) if (!isWritten(subject)) seen.add(subject)
    return [
      ...lost.map(subject => `${subject} has vanished`),
      ...doubled.map(([subject, places]) => `${subject} lies in ${places.join(' and ')}`),
    ]
  }

  return {
    /** Checks the lists, and returns what is still wrong after the time limit. */
    async look(): Promise<readonly string[]> {
      const startMs = performance.now()
      for (;;) {
        const faults = await findFaults()
        if (faults.length === 0) return []
        if (performance.now() - startMs > LIMIT_MS) {
          if (day.provider !== 'outlook') return faults
          await endChangeProtection(day)
          return findFaults()
        }
        await pause(LOOK_PAUSE_MS)
        // The folders are visited, because no event reports mail that another device moves to the user's own
        // Outlook folders.
        await day.visit()
      }
    },
  }
}
