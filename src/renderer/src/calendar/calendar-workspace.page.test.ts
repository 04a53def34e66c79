/*
 * Mounts the whole calendar workspace in a browser page over a faked bridge and drives it by
 * mouse, keyboard and store calls. Each test calls `openScreen`, which fixes the clock and the
 * time zone, then mounts the workspace and returns the recorded loads and usage reports. The tests
 * change the workspace through the `isActive` ref, the stores or `push`, and wait with polling
 * assertions because loading and rendering are asynchronous. Dates in the expectations all follow
 * from the fixed start, Wednesday May 8, 2024.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { defineComponent, h, nextTick, ref } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useBookingLink } from './booking-link.ts'
import CalendarWorkspace from './calendar-workspace.vue'
import { useCalendar } from './store/use-calendar.ts'

const EVENTS = { success: true, data: { events: [exampleEvent()] } } as const

/**
 * `answer` runs anew for each call of `listEvents`, so a test can change the outcome between two
 * loads. The workspace starts inactive unless the test passes a ref that holds true.
 */
const openScreen = ({
  answer = (): IpcResult<typeof EVENTS.data> => EVENTS,
  isConnected = true,
  isActive = ref(false),
} = {}) => {
  // Only the date and intervals are faked. Timeouts stay real, so code that waits with them still
  // proceeds, while periodic work runs only when a test advances the clock.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval'], now: new Date('2024-05-08T10:00:00Z') })
  onTestFinished(() => void vi.useRealTimers())
  localStorage.clear()
  // The value is stored as JSON, hence the inner quotes. It must be there before the workspace
  // mounts; otherwise the calendar would follow the zone of the computer that runs the tests, and
  // days could shift.
  localStorage.setItem('vedovud.calendar.referenceTimezone', '"UTC"')
  const usage = recordCalls<[name: string, properties: object]>()
  const platform = { connected: isConnected, oauthUrl: null }
  const loads: string[] = []
  const { push } = openPageBridge({
    tracking: { event: usage.answer },
    calendar: {
      listEvents: async ({ start }) => {
        // Keeps the date part of the requested start. It is recorded before the answer is made, so
        // refused loads count too.
        loads.push(start.slice(0, 10))
        return answer()
      },
      // The cache is empty, so an event on the page can only come from `listEvents`.
      listEventsCached: async () => ({ success: true, data: { events: [] } }),
      connectionStatus: async () => ({
        success: true,
        data: { google: platform, outlook: platform, anyConnected: isConnected },
      }),
      listAccounts: async () => ({
        success: true,
        data: { accounts: [], defaultAccountId: null, sourcesConnected: false },
      }),
    },
  })
  const style = 'display: flex; block-size: 600px'
  showComponent(
    defineComponent({
      // The inner function is the render function. It reads `isActive.value` itself, so a change
      // of the ref passes a new prop to the same mounted workspace instead of mounting another.
      setup: () => () =>
        h('div', { style }, h(CalendarWorkspace, { active: isActive.value, openSource: 'deep_link' })),
    }),
  )
  return { isActive, loads, usage: usage.calls, push }
}

test('the calendar is refreshed only while it is visible', async () => {
  const { isActive, loads } = openScreen()
  // The first load happens although the calendar is not active yet; the minute that follows adds
  // none.
  await expect.poll(() => loads).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(loads).toHaveLength(1)
  isActive.value = true
  // Becoming active loads at once, without the clock being advanced. The next 20 seconds then
  // bring exactly one periodic load.
  await expect.poll(() => loads).toHaveLength(2)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(loads).toHaveLength(3)

  // `visibilityState` has only a getter, so the getter is replaced. No visibility event is
  // dispatched on either change: the fourth load comes from time passing after the page counts as
  // visible again.
  const visibility = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(loads).toHaveLength(3)
  visibility.mockRestore()
  await vi.advanceTimersByTimeAsync(20_000)
  expect(loads).toHaveLength(4)
})

test('each opening is reported, even the one that first loads the calendar', async () => {
  const { isActive, loads, usage } = openScreen({ isActive: ref(true) })
  // A function, so that each poll filters the calls recorded up to that moment.
  const opened = () =>
    usage.filter(([name]) => name === 'calendar_opened').map(([, properties]) => properties)
  const report = { view: 'week', source: 'deep_link', range_days: 7 }
  await expect.poll(() => loads).toHaveLength(1)
  // The report is sent before the events have arrived, so it counts 0. The second opening finds
  // the loaded event and counts 1.
  expect(opened()).toEqual([expect.objectContaining({ ...report, event_count: 0 })])
  await expect.element(page.getByRole('button', { name: /Planning the garden/ })).toBeVisible()
  isActive.value = false
  // Vue batches changes made in the same tick. Without this wait the ref would be true again
  // before the next render, and the workspace would never see that it was closed.
  await nextTick()
  isActive.value = true
  await expect.poll(opened).toHaveLength(2)
  expect(opened()[1]).toMatchObject({ ...report, event_count: 1 })
})

test('the view, the date and the time zones can be changed by keyboard', async () => {
  const { isActive, loads, usage } = openScreen()
  isActive.value = true
  const title = page.getByRole('heading', { level: 1 })
  const view = page.getByTitle('View')
  await expect.element(title).toHaveTextContent('May 5 – 11, 2024')

  view.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect
    .element(page.getByRole('option', { name: 'Week', exact: true }))
    .toHaveAttribute('aria-selected', 'true')
  await userEvent.keyboard('{Escape}')
  await expect.element(view).toHaveFocus()
  // The list opens on the selected option, Week, so one step down reaches Month.
  await userEvent.keyboard('{Enter}{ArrowDown}{Enter}')
  await expect.element(view).toHaveFocus()
  await expect.element(view).toHaveTextContent('Month')
  await expect.element(title).toHaveTextContent('May 2024')
  // The small month in the sidebar has a button with the same name.
  await page.getByRole('button', { name: 'Next month' }).first().click()
  await expect.element(title).toHaveTextContent('June 2024')
  // June 1, 2024 is a Saturday, so the month grid begins on the Sunday before it, May 26.
  await expect.poll(() => loads.at(-1)).toBe('2024-05-26')
  // From the first option, over the last one.
  view.element().focus()
  await userEvent.keyboard('{Enter}{ArrowDown}{ArrowDown}{Enter}')
  await expect.element(view).toHaveTextContent('Day')
  // Changing from the month to the day view lands on the first day of the shown month, not on
  // today.
  await expect.element(title).toHaveTextContent('June 1, 2024')
  await page.getByRole('button', { name: 'Next day' }).click()
  await expect.element(title).toHaveTextContent('June 2, 2024')
  await expect.poll(() => loads.at(-1)).toBe('2024-06-02')
  await page.getByRole('button', { name: 'Today' }).click()
  await expect.element(title).toHaveTextContent('May 8, 2024')

  const addZone = page.getByRole('button', { name: 'Add a time zone' })
  addZone.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('combobox', { name: 'Search cities' })).toHaveFocus()
  await userEvent.keyboard('toky{Enter}')
  await expect.element(addZone).toHaveFocus()
  expect(localStorage.getItem('vedovud.calendar.pinnedTimezones')).toContain('Asia/Tokyo')
  // Keeps the reports on views and time zones and drops others, such as `calendar_opened`. Their
  // order matters. The day view is reported as the view "week" with the option "day".
  const reported = usage.filter(([name]) => /^cal_(view|timezone)/.test(name))
  expect(reported).toEqual([
    ['cal_view_switched', { view: 'month', option: 'month' }],
    ['cal_view_switched', { view: 'week', option: 'day' }],
    ['cal_timezone_added', { tz: 'Asia/Tokyo' }],
  ])
})

test('a new event in the month view opens its card over the week', async () => {
  openScreen({ isActive: ref(true) })
  useCalendar().setViewMode('month')
  await expect.element(page.getByRole('button', { name: 'Show the week of May 8' })).toBeVisible()
  await page.getByRole('button', { name: 'New event' }).click()
  await expect.element(page.getByTestId('calendar-action-card')).toBeVisible()
  // The title proves that the view has changed from the month to the week that contains May 8.
  await expect.element(page.getByRole('heading', { level: 1 })).toHaveTextContent('May 5 – 11, 2024')
})

test("the agenda's title shows its dates, and a new event opens its card over it", async () => {
  openScreen({ isActive: ref(true) })
  useCalendar().setViewMode('agenda')
  const title = page.getByRole('heading', { level: 1 })
  // Thirty days counted with today: 24 in May, from the 8th to the 31st, and 6 in June. The next
  // page starts on June 7, so no day is repeated or skipped.
  await expect.element(title).toHaveTextContent('May 8 – June 6, 2024')
  await page.getByRole('button', { name: 'Next 30 days' }).click()
  await expect.element(title).toHaveTextContent('June 7 – July 6, 2024')
  // The first one is in the toolbar; the empty agenda has another.
  await page.getByRole('button', { name: 'New event' }).first().click()
  await expect.element(page.getByTestId('calendar-action-card')).toBeVisible()
  // Unlike the month view, the agenda stays in place under the card.
  expect(useCalendar().viewMode).toBe('agenda')
})

test('an open card keeps its text, and a change of view waits until it is closed', async () => {
  openScreen({ isActive: ref(true) })
  const newEvent = page.getByRole('button', { name: 'New event' }).first()
  await newEvent.click()
  const title = page.getByRole('textbox', { name: 'Title' })
  await title.fill('Tea')
  // The keyboard reaches this button even below the card.
  newEvent.element().focus()
  await userEvent.keyboard('{Enter}')
  useCalendar().setViewMode('month')
  // The title follows the requested view at once, while the card is still open with its text. The
  // button of the month grid is awaited only after the card is cancelled.
  await expect.element(page.getByRole('heading', { level: 1 })).toHaveTextContent('May 2024')
  await expect.element(title).toHaveValue('Tea')
  await page.getByRole('button', { name: 'Cancel', exact: true }).click()
  await expect.element(page.getByRole('button', { name: 'Show the week of May 8' })).toBeVisible()
})

test('an event opened from a notification replaces the booking pages', async () => {
  openScreen({ isActive: ref(true) })
  const event = page.getByRole('button', { name: /Planning the garden/ })
  await expect.element(event).toBeVisible()
  // Even with both arguments undefined, the store holds a request object with a new nonce instead
  // of null, which is enough to open the booking pages.
  useBookingLink().requestBookingSettings(undefined, undefined)
  await expect.element(page.getByRole('button', { name: 'Back to the calendar' })).toBeVisible()
  const { id: eventId, startTime: startTimeIso } = exampleEvent()
  useCalendar().requestEventFocus({ eventId, startTimeIso })
  // The class shows that the event was found and marked; the visibility check then shows that the
  // booking pages no longer hide it.
  await expect.element(event).toHaveClass(/is-located/)
  await expect.element(event).toBeVisible()
})

test('the booking pages can be closed and opened again by keyboard', async () => {
  openScreen({ isActive: ref(true) })
  const opener = page.getByRole('button', { name: 'Booking pages' })
  await opener.click()
  const back = page.getByRole('button', { name: 'Back to the calendar' })
  await expect.element(back).toBeVisible()
  back.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(back).not.toBeInTheDocument()
  // The focused button has just left the document, so the focus has to be moved to the opener, or
  // keyboard users would lose their place.
  await expect.element(opener).toHaveFocus()
})

test('after "Try again", the keyboard focus is among the events', async () => {
  let isOut = false
  // The closure reads `isOut` at each load, so the same screen can succeed, fail and succeed
  // again.
  openScreen({ answer: () => (isOut ? { success: false, error: { message: 'refused' } } : EVENTS) })
  await expect.element(page.getByRole('button', { name: /Planning the garden/ })).toBeVisible()
  isOut = true
  await useCalendar().refresh()
  const retry = page.getByRole('button', { name: 'Try again' })
  await expect.element(retry).toBeVisible()
  retry.element().focus()
  isOut = false
  await userEvent.keyboard('{Enter}')
  await expect.element(retry).not.toBeInTheDocument()
  // The button that had the focus is gone. If the focus fell back to the body, `closest` would
  // return null and the poll would go on until it fails.
  await expect.poll(() => document.activeElement?.closest('.week')).toBeTruthy()
})

test('a calendar that could not be loaded says so and can be loaded again', async () => {
  // The first load takes the refusal out of the array. Later loads find it empty, `shift` returns
  // undefined, and the events are used.
  const answers: IpcResult<typeof EVENTS.data>[] = [{ success: false, error: { message: 'refused' } }]
  openScreen({ answer: () => answers.shift() ?? EVENTS })
  // The text of the message and of its button is joined without a space, because the alert's whole
  // text content is compared.
  await expect.element(page.getByRole('alert')).toHaveTextContent('Your events could not be loadedTry again')
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(page.getByRole('button', { name: /Planning the garden/ })).toBeVisible()
  expect(page.getByRole('alert').elements()).toEqual([])
})

test('a user without a calendar learns how to connect one', async () => {
  openScreen({
    answer: () => ({ success: false, error: { message: 'No calendar is connected' } }),
    isConnected: false,
  })
  await expect.element(page.getByRole('heading', { name: 'No calendar is connected' })).toBeVisible()
  // The load is refused here too, but a missing connection is shown as a heading and not as an
  // error.
  expect(page.getByRole('alert').elements()).toEqual([])
  await page.getByRole('button', { name: 'New event' }).click()
  // No toast may exist at first, hence the optional access. Waiting for it also ensures that the
  // click has been handled before the next line checks that no card opened.
  await expect.poll(() => useAppToast().toasts.value[0]?.text).toMatch(/^Connect a calendar first/)
  expect(page.getByTestId('calendar-action-card').elements()).toEqual([])
})

test('what could not be loaded without a network is loaded once the servers answer', async () => {
  const { loads, push } = openScreen()
  // Waits for the start to settle, so that the second load can be attributed to the network
  // message. That load comes even though the calendar is inactive.
  await expect.poll(() => useCalendar().calendarSourcesLoading).toBe(false)
  expect(loads).toHaveLength(1)
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => loads).toHaveLength(2)
})
