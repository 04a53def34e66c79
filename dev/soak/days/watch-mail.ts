// What the user has once seen stays somewhere, and in one place only, whatever happens meanwhile.

import { setTimeout as pause } from 'node:timers/promises'
import { endCovers } from './compare-day.ts'
import type { Day } from './open-day.ts'
import { isWritten, PLACES, type Place } from './servers.ts'

/** A move of another device comes in two pieces of news. */
const LIMIT_MS = 1500
const LOOK_PAUSE_MS = 50

/** Gmail's labels, without which mail lies in the archive, may lie over each other. */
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
    // Moved mail shows in its new folder once the server has it there.
    const { queued, running } = await day.stores().opQueueStorage.countByStatus()
    const lost = queued + running > 0 ? [] : [...seen].filter(subject => !placesOf.has(subject))
    const doubled = [...placesOf].filter(
      ([, places]) => places.length > 1 && areExclusive(places, day.provider === 'gmail'),
    )
    // What the user has written may return to Drafts or Sent.
    for (const subject of placesOf.keys()) if (!isWritten(subject)) seen.add(subject)
    return [
      ...lost.map(subject => `${subject} has vanished`),
      ...doubled.map(([subject, places]) => `${subject} lies in ${places.join(' and ')}`),
    ]
  }

  return {
    /** Answers what stays wrong. */
    async look(): Promise<readonly string[]> {
      const startMs = performance.now()
      for (;;) {
        const faults = await findFaults()
        if (faults.length === 0) return []
        if (performance.now() - startMs > LIMIT_MS) {
          if (day.provider !== 'outlook') return faults
          await endCovers(day)
          return findFaults()
        }
        await pause(LOOK_PAUSE_MS)
        // Nothing tells of mail that another device files into an Outlook folder of the user's own.
        await day.visit()
      }
    },
  }
}
