import type { Page } from 'playwright'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import type { CalendarEvent, CalendarWindow } from '#shared/types/calendar-event.ts'
import { waitFor } from '../wait-for.ts'

// What the page's own functions see.
declare const vedovudBridge: VedovudBridge

/** From the server. The window reads its own week after each change, which ends every other read. */
export const listEvents = (page: Page, window: CalendarWindow): Promise<readonly CalendarEvent[]> =>
  waitFor('the events', async () => {
    const listed = await page.evaluate(asked => vedovudBridge.calendar.listEvents(asked), window)
    if (!listed.success) throw new Error(listed.error.message)
    return listed.data.events
  })
