// Loads the meetings that were declined during each out-of-office block, once for each version of the block.

import { type ShallowRef, shallowRef, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { isOAuthCalendarSource } from '#shared/calendar/constants.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { type DeclinedByBlock, fingerprint } from './blocks.ts'

const log = getLogger('Calendar')

type Read = Readonly<{ version: string }>

export const useOutOfOfficeDeclined = (
  blocks: () => readonly CalendarEvent[],
): Readonly<{ declinedByBlock: Readonly<ShallowRef<DeclinedByBlock>> }> => {
  const declinedByBlock = shallowRef<DeclinedByBlock>(new Map())
  /** The version of each block whose meetings are loaded. */
  const loaded = new Map<string, string>()
  const inFlight = new Map<string, Read>()

  const read = async (block: CalendarEvent, key: string, version: string): Promise<void> => {
    const thisRead = { version }
    inFlight.set(key, thisRead)
    const { id: eventId, source: platform, accountEmail = null } = block
    const answer = await callMain(main =>
      main.calendar?.listDeclinedMeetings({ eventId, platform, accountEmail }),
    )
    // The block has changed meanwhile, or no longer exists.
    if (inFlight.get(key) !== thisRead) return
    inFlight.delete(key)
    // The next change of the list of blocks triggers another attempt.
    if (!answer.success) return log.warn('[Calendar] Declined meetings read failed reason:not_success')
    loaded.set(key, version)
    declinedByBlock.value = new Map(declinedByBlock.value).set(key, answer.data.meetings)
  }

  const forgetAllBut = (live: ReadonlySet<string>): void => {
    for (const records of [loaded, inFlight])
      for (const key of records.keys()) if (!live.has(key)) records.delete(key)
    const kept = [...declinedByBlock.value].filter(([key]) => live.has(key))
    if (kept.length < declinedByBlock.value.size) declinedByBlock.value = new Map(kept)
  }

  const readMissing = (list: readonly CalendarEvent[]): void => {
    for (const block of list) {
      const [key, version] = [calendarEventKey(block), fingerprint(block)]
      if (!isOAuthCalendarSource(block.source)) continue
      if (loaded.get(key) !== version && inFlight.get(key)?.version !== version)
        void read(block, key, version)
    }
  }
  watch(
    blocks,
    list => {
      readMissing(list)
      forgetAllBut(new Set(list.map(calendarEventKey)))
    },
    { immediate: true },
  )
  // The list of blocks has not changed in this case, so the watcher does not run.
  whenServersAnswerAgain(() => readMissing(blocks()))

  return { declinedByBlock }
}
