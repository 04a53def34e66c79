// Measures the running application with 20 calendars and 10,000 events over four years: going to another
// week, dragging an event and searching.

import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { createEvent } from '#local-backend/calendar/new-event.ts'
import { closeAll } from '#tests/support/after-use.ts'
import { createMailScreen } from '#tests/support/app/mail-screen.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { median } from './compare.ts'
import { openTaskClock } from './page-work.ts'

const CALENDARS = 20
const EVENTS = 10_000
/** Has no common factor with the numbers of calendars and titles, so that each week contains all of them. */
const WEEKS = 209
const TITLES = ['Planning', 'Review', 'Interview', 'Lunch', 'Call', 'Workshop', 'Training', 'Visit']
const ROUNDS = 5
const MOVES = 50
const PAUSE_MS = 1000
const MINUTE_MS = 60_000

type Shown = Readonly<{ ms: number; frames: number }>

const screen = await createMailScreen({ messagesPerMailbox: 5 })
const { app, gmail } = screen
const page = app.page()

/** Adds the events: about eight on each workday, some at the same time and some all day. */
const fillCalendars = async (): Promise<void> => {
  const { calendars } = await openCalendar(app.backend.store)
  for (let number = 1; number < CALENDARS; number++)
    calendars.addCalendar(gmail, {
      id: `calendar-${number}@group.calendar.example`,
      name: `Calendar ${number}`,
      color: `#${(number * 12).toString(16).padStart(2, '0')}6a9c`,
      access: 'owner',
      isSelected: true,
    })
  const list = calendars.listOf(gmail)
  const today = Temporal.Now.plainDateISO('UTC')
  const firstMonday = today.subtract({ weeks: (WEEKS - 1) / 2, days: today.dayOfWeek - 1 })
  for (let index = 0; index < EVENTS; index++) {
    const inWeek = Math.floor(index / WEEKS)
    const day = firstMonday.add({ weeks: index % WEEKS, days: inWeek % 6 })
    const isAllDay = inWeek % 12 === 0
    const hour = isAllDay ? 0 : 8 + Math.floor(inWeek / 6)
    createEvent(calendars, gmail, {
      title: `${TITLES[index % TITLES.length]} ${index}`,
      description: 'What has changed since the last time, and what is next. '.repeat(5),
      start: day.toPlainDateTime({ hour }).toString(),
      timeZone: 'UTC',
      lengthMs: (isAllDay ? 24 * 60 : 30 + (index % 4) * 30) * MINUTE_MS,
      isAllDay,
      calendarId: list[index % CALENDARS]?.id ?? '',
      guests: Array.from({ length: index % 6 }, (_, guest) => ({
        name: `Guest ${guest}`,
        address: `guest-${guest}@example.com`,
        response: 'accepted',
      })),
    })
  }
}

/** Runs in the page. Measures from a click on the button to the frame that shows the cached events. */
const step = (button: string) => `new Promise(resolve => {
  const calendar = document.querySelector('#app').__vue_app__.config.globalProperties.$pinia._s.get('calendar')
  const start = performance.now()
  let frames = 0
  const look = () => {
    frames++
    if (calendar.isViewLoaded) setTimeout(() => resolve({ ms: performance.now() - start, frames }))
    else requestAnimationFrame(look)
  }
  document.querySelector('[aria-label="${button}"]').click()
  requestAnimationFrame(look)
})`

/** Runs in the page. Measures each frame from the next press until the event has been dropped and drawn. */
const WATCH_DRAG = `void (window.dragFrames = new Promise(resolve => addEventListener('pointerdown', () => {
  const frames = []
  let framesLeft = Infinity
  addEventListener('pointerup', () => { framesLeft = 5 }, { once: true, capture: true })
  const look = last => requestAnimationFrame(now => {
    frames.push(now - last)
    if (framesLeft-- > 0) look(now)
    else resolve(frames)
  })
  requestAnimationFrame(look)
}, { once: true, capture: true })))`

/** Runs in the page. Measures from the next input in the search to the first events found. */
const WATCH_SEARCH = `void (window.untilFound = new Promise(resolve => addEventListener('input', ({ timeStamp }) => {
  const look = () => document.querySelector('.event-search li')
    ? setTimeout(() => resolve(performance.now() - timeStamp))
    : requestAnimationFrame(look)
  look()
}, { once: true, capture: true })))`

const describe = (values: readonly number[], unit: string): string =>
  `${Math.round(median(values))} ${unit}, at most ${Math.round(Math.max(...values))}`

try {
  await fillCalendars()
  await screen.signIn()
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  // The device caches half a year ahead, and the last months come at the end.
  const inFiveMonths = Temporal.Now.instant().add({ hours: 150 * 24 })
  const later = { start: `${inFiveMonths}`, end: `${inFiveMonths.add({ hours: 7 * 24 })}`, timezone: 'UTC' }
  await waitFor('the calendar of the next months', () =>
    page.evaluate<boolean>(
      `vedovudBridge.calendar.listEventsCached(${JSON.stringify(later)}).then(({ data }) => data.events.length > 0)`,
    ),
  )

  const readTaskMs = await openTaskClock(page)
  const measureWork = async <Result>(act: () => Promise<Result>): Promise<readonly [Result, number]> => {
    const before = await readTaskMs()
    const result = await act()
    return [result, (await readTaskMs()) - before]
  }

  const reportSteps = async (button: string): Promise<void> => {
    const [times, frames, works]: [number[], number[], number[]] = [[], [], []]
    for (let round = 0; round < ROUNDS; round++) {
      // The pause gives the server time to answer.
      await page.waitForTimeout(PAUSE_MS)
      const [shown, work] = await measureWork(() => page.evaluate<Shown>(step(button)))
      times.push(shown.ms)
      frames.push(shown.frames)
      works.push(work)
    }
    console.log(
      `${button}: ${describe(frames, 'frames')}; ${describe(times, 'ms')}; the page works for ${describe(works, 'ms')}`,
    )
  }

  const reportDrag = async (): Promise<void> => {
    const chip = page.locator('.day-column [data-event-id]').nth(5)
    await chip.hover()
    const { x = 0, y = 0 } = (await chip.boundingBox()) ?? {}
    await page.evaluate(WATCH_DRAG)
    const [frames, work] = await measureWork(async () => {
      await page.mouse.down()
      for (let move = 1; move <= MOVES; move++) await page.mouse.move(x + 20 + 5 * move, y + 20 + 3 * move)
      await page.mouse.up()
      return page.evaluate<number[]>('window.dragFrames')
    })
    const perMove = Math.round(work / MOVES)
    console.log(
      `Dragging an event: a frame ${describe(frames, 'ms')}; the page works for ${perMove} ms a move`,
    )
  }

  const reportSearch = async (): Promise<void> => {
    await page.getByRole('button', { name: 'Search events' }).click()
    await page.evaluate(WATCH_SEARCH)
    const [ms, work] = await measureWork(async () => {
      await page.keyboard.insertText('interview')
      return page.evaluate<number>('window.untilFound')
    })
    console.log(
      `Search, with the pause of 200 ms: ${Math.round(ms)} ms; the page works for ${Math.round(work)} ms`,
    )
  }

  await reportSteps('Next week')
  await reportDrag()
  await page.getByRole('button', { name: 'Week', exact: true }).click()
  await page.getByRole('option', { name: 'Month' }).click()
  await reportSteps('Previous month')
  await reportSearch()
} finally {
  await closeAll()
}
