/*
 * Shows the meeting row and the description of one event in a real page, with the main process
 * replaced by a bridge that the tests control. Each request for the event waits until a test
 * answers it or lets it fail, so answers can arrive late or in the wrong order. The tests then
 * look at the visible text, the number of requests, and the addresses that were opened or joined.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, ref } from 'vue'
import { contrastRatio, parseColor } from '#renderer/core/html/email-colors.ts'
import { setTheme } from '#renderer/core/preferences/theme.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import EventDescription from './event-description.vue'
import MeetingRow from './meeting-row.vue'

const MEETING = 'https://meet.google.com/abc-defg-hij'
const OTHER_MEETING = 'https://zoom.us/j/123456789'

/**
 * Both components draw from the same ref, so `show` changes them together, as when the user
 * selects another event.
 */
const openEvent = (first: Partial<CalendarEvent>) => {
  const event = ref(exampleEvent(first))
  const reads: Readonly<{
    id: string
    answer: (html: string, fields?: Partial<CalendarEvent>) => void
    fail: () => void
  }>[] = []
  const opened: string[] = []
  const joined: string[] = []
  const { push } = openPageBridge({
    calendar: {
      async getEvent({ eventId }) {
        // The request stays open until the test calls `answer` or `fail`. The entries in `reads`
        // keep the order of the requests, also when they are answered in another one.
        const read = Promise.withResolvers<CalendarEvent>()
        const answer = (descriptionHtml: string, fields: Partial<CalendarEvent> = {}) =>
          read.resolve(exampleEvent({ id: eventId, descriptionHtml, ...fields }))
        reads.push({ id: eventId, answer, fail: () => read.reject(new Error('No connection')) })
        return { success: true, data: await read.promise }
      },
    },
    config: { setTheme: () => true },
    shell: {
      openExternal(address) {
        opened.push(address)
        return { success: true, data: true }
      },
    },
    tracking: { event: () => ({ success: true, data: true }) },
  })
  const onJoinMeeting = (url: string) => joined.push(url)
  showComponent({
    render: () => [
      h(MeetingRow, { event: event.value, onJoinMeeting }),
      h(EventDescription, { event: event.value, onJoinMeeting }),
    ],
  })
  const text = () => document.querySelector('[data-testid="event-description"]')?.textContent.trim() ?? ''
  // Builds a new event from the example, so fields of the last event that are not named here do
  // not carry over.
  const show = (fields: Partial<CalendarEvent>) => {
    event.value = exampleEvent(fields)
  }
  return { show, reads, opened, joined, push, text }
}

test('formatting that could not be loaded without a network appears once the servers answer', async () => {
  const { reads, push, text } = openEvent({ description: 'Plain plan' })
  await expect.poll(() => reads.length).toBe(1)
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  reads[0]?.fail()
  // Lets the failed request finish first. While its version is still noted in the store, another
  // request for the same version is skipped.
  await new Promise(resolve => setTimeout(resolve))
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => reads.length).toBe(2)
  reads[1]?.answer('<b>Rich plan</b>')
  await expect.poll(text).toBe('Rich plan')
})

test('a late description is never shown for the next event, but appears when its own event is opened again', async () => {
  const { show, reads, text, push } = openEvent({ id: 'planning', description: 'Plain plan' })
  await expect.poll(text).toBe('Plain plan')
  show({ id: 'harvest', description: 'Plain harvest' })
  await expect.poll(() => reads.map(({ id }) => id)).toEqual(['planning', 'harvest'])
  // An answer that names another calendar does not match the open event and is dropped.
  reads[1]?.answer('<b>Of another calendar</b>', { calendarId: 'other' })
  // This answer is late but valid. It is kept under the key of its own event, so it must not
  // replace the text of "harvest".
  reads[0]?.answer('<b>Rich plan</b>')
  // Polling would succeed at once, before a wrong text had time to appear. A fixed wait gives it
  // that time.
  await new Promise(resolve => setTimeout(resolve, 50))
  expect(text()).toBe('Plain harvest')

  show({ id: 'planning', description: 'Plain plan' })
  await expect.poll(text).toBe('Rich plan')
  // The first request for "planning" is finished, so opening the event again sends a third one.
  // The text above comes from the stored answer, since the third is still open.
  expect(reads).toHaveLength(3)

  // Signing out must remove the stored description and also make the open third request worthless,
  // as its answer belongs to the last user.
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  await expect.poll(text).toBe('Plain plan')
  reads[2]?.answer('<b>Of the last user</b>')
  await new Promise(resolve => setTimeout(resolve, 50))
  expect(text()).toBe('Plain plan')
})

test('a changed description never returns to the old one, whatever arrives late', async () => {
  const { show, reads, text } = openEvent({ id: 'planning', etag: '1', description: 'Old' })
  await expect.poll(() => reads.length).toBe(1)
  reads[0]?.answer('<b>Old</b> plan')
  await expect.poll(text).toBe('Old plan')
  show({ id: 'planning', etag: '2', description: 'New', descriptionHtml: '<b>New</b> plan' })
  await expect.poll(text).toBe('New plan')
  // A list contains only the plain text.
  show({ id: 'planning', etag: '2', description: 'New' })
  // The first answer was stored together with the plain text "Old". Now that the plain text is
  // "New", that formatting must not come back.
  await expect.poll(() => reads.length).toBe(2)
  await expect.poll(text).toBe('New')
  show({ id: 'planning', etag: '3', description: 'Newer' })
  // The etag is part of the version, so etag 3 is requested although the request for etag 2 is
  // still open.
  await expect.poll(() => reads.length).toBe(3)
  reads[2]?.answer('<b>Newer</b> plan')
  await expect.poll(text).toBe('Newer plan')
  // Only the latest request for an event may store its answer. Without that rule, this one would
  // overwrite the newer description.
  reads[1]?.answer('<b>New</b> plan')
  await new Promise(resolve => setTimeout(resolve, 50))
  expect(text()).toBe('Newer plan')
})

test('line breaks of a formatted description are kept', async () => {
  openEvent({ descriptionHtml: '<b>What</b>\nDemo' })
  // HTML would show the newline as a mere blank, so it has to become a `br` directly before
  // "Demo".
  await expect.poll(() => document.querySelector('.rich > br')?.nextSibling?.textContent).toBe('Demo')
})

test("pictures wait for the user's consent, which is valid for this event only", async () => {
  // Names under `.invalid` never resolve. The test therefore looks for the image element, not for
  // a loaded picture.
  const descriptionHtml = 'Map: <img src="https://pictures.invalid/map.png" alt="Map">'
  const { show } = openEvent({ id: 'planning', descriptionHtml })
  const showImages = page.getByRole('button', { name: 'Show images' })
  await showImages.click()
  await expect.element(page.getByRole('img', { name: 'Map' })).toBeInTheDocument()
  // The HTML is the same, so consent that depended on the content instead of the event would show
  // the picture here.
  show({ id: 'harvest', descriptionHtml })
  await expect.element(showImages).toBeVisible()
  expect(document.querySelector('img[alt="Map"]')).toBeNull()
  show({ id: 'planning', descriptionHtml })
  await expect.element(page.getByRole('img', { name: 'Map' })).toBeInTheDocument()
})

test('links open in the browser, meetings can be joined, and the window does not navigate', async () => {
  const place = window.location.href
  const { show, opened, joined } = openEvent({
    location: `Shed, or ${OTHER_MEETING}`,
    description: `Join ${MEETING} and read https://a.example/plan`,
    meetingInfo: { isOnlineMeeting: true, meetingUrl: MEETING, meetingType: 'google_meet' },
  })
  // A double click sends two clicks, but each meeting may be joined only once.
  await page.getByRole('button', { name: 'Join' }).dblClick()
  await page.getByRole('button', { name: 'Zoom' }).dblClick()
  expect(joined).toEqual([MEETING, OTHER_MEETING])
  await page.getByRole('link', { name: 'Meeting link' }).click()
  // A middle click raises `auxclick` instead of `click`, and would open a window of its own if
  // nobody handled it.
  await page.getByRole('link', { name: 'https://a.example/plan' }).click({ button: 'middle' })
  await expect.poll(() => opened).toEqual([MEETING, 'https://a.example/plan'])

  // `&#10;` is a line break inside the address, which URL parsing removes: "ri" and "ch" become
  // "rich". The other three links must open nothing.
  const links = ['https://a.example/ri&#10;ch', 'file:///etc/passwd', '#top', 'mailto:ben@example.com']
  const marked = links.map((link, index) => `<a href="${link}">Link ${index}</a> `)
  show({ descriptionHtml: `${marked.join('')} <b>or</b> https://a.example/bare` })
  for (const index of links.keys()) await page.getByText(`Link ${index}`).dblClick()
  await page.getByText('https://a.example/bare').click()
  // The first two entries come from the event before. The double clicks add one entry for "rich",
  // not two.
  expect(opened.slice(2)).toEqual(['https://a.example/rich', 'https://a.example/bare'])
  expect(window.location.href).toBe(place)
})

/**
 * Dark ink on white paper, as mails are often written, and a layer that would cover the whole
 * window if its fixed position took effect.
 */
const DRAWN_FOR_PAPER = `
  <div style="color: #222; background: #fff">Agenda</div>
  <table><tr><td align="center"><a href="https://a.example">Open the plan</a></td></tr></table>
  <ul><li>Beans<li>Peas</ul>
  <div id="cover" style="position: fixed; inset: 0; z-index: 99999; background: red">Cover</div>`

test.each(['light', 'dark'] as const)(
  'a description is readable in the %s theme, and covers no window',
  async theme => {
    document.documentElement.dataset.theme = theme
    openEvent({ location: 'Shed', descriptionHtml: DRAWN_FOR_PAPER })
    await setTheme(theme)
    // The theme belongs to the document, which outlives this test, so it has to be put back.
    onTestFinished(async () => {
      delete document.documentElement.dataset.theme
      await setTheme('system')
    })
    await expect.element(page.getByText('Agenda')).toBeVisible()
    // A point near the bottom right corner lies outside the short description, so only a layer
    // that escaped from it could be found there.
    const corner = document.elementFromPoint(innerWidth - 5, innerHeight - 5)
    expect(corner?.textContent).not.toBe('Cover')
    const paper = getComputedStyle(document.documentElement).getPropertyValue('--color-bg-page-elevated')
    const ink = getComputedStyle(page.getByText('Agenda').element()).color
    const colors = [parseColor(ink), parseColor(paper)] as const
    // 4.5 is the lowest contrast that WCAG AA accepts for normal text. A colour that could not be
    // read would fail the comparison too.
    expect(colors[0] && colors[1] && contrastRatio(colors[0], colors[1])).toBeGreaterThan(4.5)
  },
)
