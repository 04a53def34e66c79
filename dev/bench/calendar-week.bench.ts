// A calendar of 20,000 events in the running application: the step to a week with 500 of them, beside one to an empty week.

import { createCalendarStorageProxy } from '#main/mail/database/store-proxies.ts'
import { closeAll } from '#tests/support/after-use.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { compare } from './compare.ts'
import { startOffline } from './offline-app.ts'

const EVENTS = 20_000
const WEEKLY = 500
const WEEK_MS = 7 * 24 * 60 * 60 * 1000
const EVENT_MS = 45 * 60 * 1000

const thisSunday = (): number => {
  const now = new Date()
  return Date.UTC(now.getUTCFullYear(), now.getUTCMonth(), now.getUTCDate() - now.getUTCDay())
}

/** This week has none. Half of the others lie before it. */
const eventsOfWeek = (week: number, accountId: string) =>
  Array.from({ length: WEEKLY }, (_, index) => {
    const startMs = thisSunday() + week * WEEK_MS + Math.floor((index / WEEKLY) * (WEEK_MS - EVENT_MS))
    return exampleEvent({
      id: `${week}-${index}`,
      title: `Event ${index} of week ${week}`,
      accountId,
      calendarId: 'primary',
      startTime: new Date(startMs).toISOString(),
      endTime: new Date(startMs + EVENT_MS).toISOString(),
    })
  })

const { app } = await startOffline(async ({ client, accountId }) => {
  const calendar = createCalendarStorageProxy(client)
  const weeks = EVENTS / WEEKLY
  const window = (week: number) => ({
    start: new Date(thisSunday() + week * WEEK_MS).toISOString(),
    end: new Date(thisSunday() + (week + 1) * WEEK_MS - 1).toISOString(),
    timezone: 'UTC',
  })
  for (let week = -weeks / 2; week <= weeks / 2; week++)
    if (week !== 0) await calendar.upsertAndDiff(window(week), eventsOfWeek(week, accountId), {})
})

/** Runs in the page. Until the frame that shows the events of the week. Some of them go on after midnight. */
const step = (button: string, events: number) => `new Promise(resolve => {
  const start = performance.now()
  document.querySelector('[aria-label="${button}"]').click()
  const shown = () => new Set([...document.querySelectorAll('[data-event-id]')].map(chip => chip.dataset.eventId)).size
  const look = () => shown() === ${events}
    ? requestAnimationFrame(() => resolve(performance.now() - start))
    : requestAnimationFrame(look)
  look()
})`

try {
  const page = app.page()
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: 'Next week' }).waitFor()
  await page.evaluate(step('Next week', WEEKLY))
  await page.evaluate(step('Previous week', 0))
  await compare(
    `To a week of ${WEEKLY} events`,
    () => page.evaluate(step('Next week', WEEKLY)),
    'an empty week',
    () => page.evaluate(step('Previous week', 0)),
    15,
  )
} finally {
  await closeAll()
}
