/*
 * Mounts the grid's scrolling in a browser page with a fixed clock and checks which hours end up
 * on screen. Some tests use a bare scroll area driven by refs, so that size, cover and drag can
 * change one at a time; the others mount the whole pane and request events through the calendar
 * store. Positions are read from the DOM and turned back into hours, so an expected 14 means that
 * 14:00 is in the middle. Resize reports and smooth scrolling take time, hence the polling; a
 * plain expect after nextTick demands the result within that render.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { defineComponent, h, nextTick, ref } from 'vue'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useCalendar } from '../store/use-calendar.ts'
import CalendarPane from './calendar-pane.vue'
import { rangeHours } from './geometry.ts'
import { useGridViewport } from './viewport.ts'

/** Opens the calendar on Wednesday, 8 May 2024, at 14:00. The week begins on Sunday. */
const openCalendar = (events: readonly CalendarEvent[] = []) => {
  // Replaces nothing but Date. Timeouts and animation frames keep running, and polling, highlights
  // and smooth scrolling depend on them.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2024-05-08T14:00:00Z') })
  onTestFinished(() => void vi.useRealTimers())
  localStorage.clear()
  localStorage.setItem('vedovud.calendar.referenceTimezone', '"UTC"')
  openPageBridge({
    calendar: {
      listEvents: async () => ({ success: true, data: { events } }),
      listEventsCached: async () => ({ success: true, data: { events: [] } }),
    },
  })
}

/** Shows only the hours, without any events. */
const openHours = async () => {
  openCalendar()
  // The area starts hidden, so its height is 0 and nothing is measured until a test sets isActive.
  const [isActive, isCovered, isDragging, height] = [ref(false), ref(false), ref(false), ref(480)]
  const scrollArea = ref<HTMLElement | null>(null)
  const Hours = defineComponent({
    setup() {
      const calendar = useCalendar()
      const viewport = useGridViewport({
        scrollArea,
        isActive: () => isActive.value,
        isCovered: () => isCovered.value,
        isDragging: () => isDragging.value,
      })
      return () => {
        // This makes scrollHeight follow the zoom: 480 px for 10 visible hours is 48 px an hour,
        // and 24 hours make 1152 px.
        const blockSize = `${viewport.hourHeight.value * rangeHours(calendar.gridHourRange)}px`
        const display = isActive.value ? 'block' : 'none'
        return h(
          'div',
          { ref: scrollArea, style: { display, blockSize: `${height.value}px`, overflow: 'auto' } },
          h('div', { style: { blockSize } }),
        )
      }
    },
  })
  showComponent(Hours)
  const calendar = useCalendar()
  // The ref is filled when the component mounts, so this must come after showComponent.
  const area = scrollArea.value as unknown as HTMLElement
  /** The hour at this distance from the top of the scroll area. */
  const hourAt = (offset: number): number => {
    const { start, end } = calendar.gridHourRange
    // At 48 px an hour, a scrollTop of 432 and an offset of 240 give 672 * 24 / 1152 = 14.
    return start + ((area.scrollTop + offset) * (end - start)) / area.scrollHeight
  }
  // One decimal is 4.8 px at 48 px an hour, which absorbs a scroll position rounded to whole
  // pixels.
  const middle = () => Number(hourAt(height.value / 2).toFixed(1))
  const wheel = async (deltaY: number, offset: number, keys: WheelEventInit = { ctrlKey: true }) => {
    const clientY = area.getBoundingClientRect().top + offset
    area.dispatchEvent(new WheelEvent('wheel', { deltaY, clientY, cancelable: true, ...keys }))
    // The new scroll position is applied after the render, so the caller must not read it earlier.
    await nextTick()
  }
  return { calendar, isActive, isCovered, isDragging, height, area, hourAt, middle, wheel }
}

test('the hours are centred on the current time, and keep their middle when their height or range changes', async () => {
  const { calendar, isActive, isCovered, height, area, middle } = await openHours()
  // Covered before it becomes active: the height is measured, as the 1152 px show, but centring
  // stays pending and the position stays 0.
  isCovered.value = true
  isActive.value = true
  await expect.poll(() => area.scrollHeight).toBe(1152)
  expect(area.scrollTop).toBe(0)
  isCovered.value = false
  await expect.poll(middle).toBe(14)
  // Shrinks and grows the area, because growing can make the browser move the position before the
  // resize is reported.
  for (const px of [240, 600, 300]) {
    height.value = px
    // Still 10 of 24 hours are visible, so the content is 2.4 times the height: 576, 1440, then
    // 720 px.
    await expect.poll(() => area.scrollHeight).toBe(px * 2.4)
    expect(middle()).toBe(14)
  }

  // The browser limits this to the lowest position. At 30 px an hour that is 720 - 300 = 420, so
  // the middle is (420 + 150) / 30 = 19.
  area.scrollTop = area.scrollHeight
  await expect.poll(middle).toBe(19)
  // Hour 19 lies after these work hours. The old middle is limited to the folded range, which
  // leaves the grid at its lower end.
  calendar.setWorkHours(8, 18)
  calendar.setCollapseOffHours(true, 'settings')
  await nextTick()
  expect(area.scrollTop).toBe(area.scrollHeight - area.clientHeight)
})

test('the hours are centred on the current time again as soon as they are back on screen', async () => {
  const { isActive, height, area, middle } = await openHours()
  isActive.value = true
  await expect.poll(middle).toBe(14)
  area.scrollTop = 0
  await expect.poll(middle).toBe(5)
  isActive.value = false
  // A resize is reported while a frame is rendered, and only if the size differs from the last
  // report. Without this wait the hidden state could go unnoticed, and the return to the same
  // height would then trigger nothing.
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
  // The calendar is active a moment before its hours have a height.
  const { value: before } = height
  height.value = 0
  isActive.value = true
  // Renders the height of 0 while active, so centring has to stay pending. Without this step both
  // changes of the height would merge into one render.
  await nextTick()
  height.value = before
  await expect.poll(middle).toBe(14)
})

test('Ctrl with a step of the wheel shows one hour more or less, and the hour under the pointer stays in place', async () => {
  const { calendar, isActive, isDragging, area, hourAt, middle, wheel } = await openHours()
  isActive.value = true
  await expect.poll(middle).toBe(14)
  const pointer = 100
  const hour = hourAt(pointer)
  // Turns the drift from hours into pixels. Dividing by 24 is right only while no hours are
  // folded.
  const offByPx = () => Math.abs(((hourAt(pointer) - hour) * area.scrollHeight) / 24)
  for (const [deltaY, hours] of [
    [-100, 9],
    [-100, 8],
    [100, 9],
    [100, 10],
    [100, 11],
  ] as const) {
    // The first step reaches the passive listener. While the zoom lasts, later ones go through the
    // listener that can cancel the wheel, so the loop covers both.
    await wheel(deltaY, pointer)
    expect(calendar.hoursVisible).toBe(hours)
    expect(offByPx()).toBeLessThan(1)
  }

  // The empty object replaces the default keys, so this is a wheel without Ctrl. The next one has
  // Ctrl but comes during a drag. Neither may change the 11 hours.
  await wheel(100, pointer, {})
  isDragging.value = true
  await wheel(100, pointer)
  expect(calendar.hoursVisible).toBe(11)
  isDragging.value = false
  // Four hours is the lower limit here: one step less is clamped back to 4, and the zoom returns
  // before it touches the scroll position.
  calendar.setHoursVisible(4, 'settings')
  await nextTick()
  const { scrollTop } = area
  await wheel(-100, pointer)
  expect([calendar.hoursVisible, area.scrollTop]).toEqual([4, scrollTop])
})

test('a requested event is shown even in hidden hours or days, and the next one takes over its highlight', async () => {
  const night = exampleEvent({
    id: `"night": 'a'`,
    title: 'Night ferry',
    startTime: '2024-05-18T21:00:00Z',
    endTime: '2024-05-18T22:00:00Z',
  })
  const fair = exampleEvent({
    id: 'fair',
    title: 'Fair',
    allDay: true,
    startTime: '2024-05-14T00:00:00',
    endTime: '2024-05-16T00:00:00',
  })
  openCalendar([night, fair])
  const [isActive, isWeek] = [ref(false), ref(true)]
  const Pane = defineComponent({
    setup: () => () =>
      h(
        'div',
        { style: { display: isActive.value ? 'flex' : 'none', blockSize: '500px' } },
        isWeek.value ? [h(CalendarPane, { active: isActive.value })] : [],
      ),
  })
  showComponent(Pane)
  const calendar = useCalendar()
  // The ferry sails on a Saturday at 21:00, so this setting and the next one both hide it.
  calendar.setHideWeekends(true)
  calendar.setCollapseOffHours(true, 'settings')
  const located = () => document.querySelector('.is-located')

  calendar.requestEventFocus({ eventId: night.id, startTimeIso: night.startTime })
  await expect.poll(() => calendar.events).toHaveLength(2)
  // The events have arrived, but the pane is not active yet. The request must wait, without a
  // highlight and without changing the settings.
  expect([located(), calendar.hideWeekends]).toEqual([null, true])
  isActive.value = true
  await expect.poll(() => located()?.textContent).toContain('Night ferry')
  expect([calendar.hideWeekends, calendar.collapseOffHours]).toEqual([false, false])
  // Scrolling may take longer than the highlight lasts.
  const ferry = located()
  const isInView = () => {
    const [chip, area] = [ferry, document.querySelector('.week-scroll')].map(element =>
      element?.getBoundingClientRect(),
    )
    // Undefined while either element is missing, so the poll goes on until the whole chip lies
    // inside the scroll area.
    return chip && area && area.top <= chip.top && chip.bottom <= area.bottom
  }
  await expect.poll(isInView).toBe(true)

  const focusFair = () =>
    calendar.requestEventFocus({ eventId: '', startTimeIso: fair.startTime, title: 'fair' })
  focusFair()
  await expect.poll(() => located()?.textContent).toContain('Fair')
  await expect.poll(located).toBe(null)

  // A highlight must not stay forever if the user leaves the week.
  focusFair()
  await expect.poll(() => located()?.textContent).toContain('Fair')
  isWeek.value = false
  await nextTick()
  isWeek.value = true
  await nextTick()
  // Proves that the week is mounted again; without it, the missing highlight below would prove
  // nothing.
  expect(document.querySelectorAll('.week')).toHaveLength(1)
  expect(located()).toBe(null)
})

test('a declined meeting, which has no chip, opens at its day, even on a hidden weekend', async () => {
  const declined = exampleEvent({
    title: 'Regatta',
    myResponseStatus: 'declined',
    startTime: '2024-05-18T10:00:00Z',
    endTime: '2024-05-18T11:00:00Z',
  })
  openCalendar([declined])
  showComponent(() => h('div', { style: 'display: flex; height: 500px' }, h(CalendarPane, { active: true })))
  const calendar = useCalendar()
  calendar.setHideWeekends(true)
  const { id: eventId, startTime: startTimeIso } = declined
  calendar.requestEventFocus({ eventId, startTimeIso, openDetails: true })
  await expect.element(page.getByRole('dialog', { name: 'Regatta' })).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Sat 18' })).toBeVisible()
  // The meeting is not among the visible events, so the dialog above cannot have come from a chip.
  expect(calendar.visibleEvents).toEqual([])
})
