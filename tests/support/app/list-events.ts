import type { Page } from 'playwright'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import type { CalendarEvent, CalendarWindow } from '#shared/types/calendar-event.ts'
import { waitFor } from '../wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/** Lists the events from the server. Repeated if the window reads its own week meanwhile, which cancels other reads. */
export const listEvents = (page: Page, window: CalendarWindow): Promise<readonly CalendarEvent[]> =>
  waitFor('the events', async () => {
    const listed = await page.evaluate(asked => vedovudBridge.calendar.listEvents(asked), window)
    if (!listed.success) throw new Error(listed.error.message)
    return listed.data.events
  })
