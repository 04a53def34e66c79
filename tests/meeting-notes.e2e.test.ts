/*
 * Opens events through links of the application's own scheme and checks what their details offer:
 * the notes of a meeting, and the meetings that an absence has declined. Both tests share one
 * application, one signed-in page and one calendar, set up once before them. The calendar is the
 * backend's own object, so the tests can change its data and read what the page has stored.
 * Because the second test goes on with the page that the first one leaves, the first closes its
 * search at the end.
 */
import { beforeAll, expect, test } from 'vitest'
import type { Calendar } from '#local-backend/calendar/calendar.ts'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { createMailScreen, type MailScreen } from './support/app/mail-screen.ts'
import { openLink } from './support/desktop/user-desktop.ts'

const DAY_MS = 86_400_000
/**
 * The pictures in the notes point to this path on the backend, so a request for it would show that
 * the page has loaded one.
 */
const SPY = '/spy.png'

let screen: MailScreen
let calendar: Calendar
beforeAll(async () => {
  screen = await createMailScreen({ messagesPerMailbox: 5, isLifelike: true })
  calendar = await openCalendar(screen.app.backend.store)
  await screen.signIn()
})

const page = () => screen.app.page()
const button = (name: string | RegExp) => page().getByRole('button', { name })

/**
 * Looks from 7 days back to 28 days ahead and reads the backend afresh at each call, so it can
 * also be polled for a change. A missing event throws, which names the title and not some later
 * step.
 */
const findEvent = (title: string) => {
  const inDays = (days: number): string => new Date(Date.now() + days * DAY_MS).toISOString()
  const event = calendar
    .listEvents({ start: inDays(-7), end: inDays(28) })
    .events.find(candidate => candidate.title === title)
  if (!event) throw new Error(`${title} is in no calendar`)
  return event
}

/** Shows the week of an event, and opens it. */
const showEvent = async (title: string): Promise<void> => {
  const { id, start_time: start } = findEvent(title)
  const words = {
    page: 'calendar_event',
    event_id: `${id}`,
    calendar_provider: 'google',
    occurred_at: `${start}`,
  }
  // URLSearchParams encodes the values, which matters for the colons in a start time.
  await openLink(screen.app, `vedovud://open_local_page?${new URLSearchParams(words)}`)
}

test('the notes of a meeting run no scripts, can be copied, and lead to their mail', async () => {
  const { app, readingPane } = screen
  const title = 'Kick-off with the rowing club'
  const { id } = findEvent(title)
  const note = calendar.calendars.notes.get(`${id}`)
  if (!note) throw new Error('The meeting has no notes')
  const picture = `${app.backend.origins.default}${SPY}`
  const markdown = [
    `The **tide** ![table](${picture}) <img src="${picture}" onerror="document.title = 'run'">`,
    `<script>document.title = 'run'</script> [run](javascript:document.title='run')`,
  ].join('\n\n')
  // Replaces the text alone and keeps the other fields of the note. It has to come before the
  // event is opened, so that the page gets this text.
  calendar.calendars.notes.set(`${id}`, { ...note, markdown })

  await showEvent(title)
  await page().locator('.day-column [data-event-id]', { hasText: title }).click()
  const details = page().getByTestId('event-details')
  const drawer = page().locator('[role="dialog"][aria-modal="true"]', { hasText: 'Action items' })
  await button(`Notes: ${title}`).click()
  // The emphasis becomes plain text, and of the picture only its description remains, in brackets.
  await drawer.getByText('The tide [table]').waitFor()
  expect(await drawer.locator('img, script, [href^="javascript"]').count()).toBe(0)
  await drawer.getByRole('button', { name: 'Copy' }).click()
  await page().getByText('Action items copied').waitFor()

  await page().keyboard.press('Escape')
  await drawer.waitFor({ state: 'detached' })
  // Escape has closed the upper layer alone. The details below must stay, since they hold the
  // button that gets the focus back.
  expect(await details.isVisible()).toBe(true)
  // The focus has returned to the notes.
  await page().keyboard.press('Enter')
  await drawer.getByRole('button', { name: 'Open the mail' }).click()
  await readingPane().getByText(`Meeting notes: ${title}`).first().waitFor()
  // Opening the mail must close both layers, as they would otherwise cover it.
  await Promise.all([drawer, details].map(layer => layer.waitFor({ state: 'detached' })))
  expect(await page().title()).not.toBe('run')
  // Checks on the server's side as well, because a picture could be fetched without being part of
  // the drawer.
  expect(app.backend.requests.all.filter(({ path }) => path.includes(SPY))).toEqual([])

  await button('Search mail and people').click()
  // Pasting into a plain field makes the copied text readable for the test.
  await page().keyboard.press('Control+V')
  await expect
    .poll(() => page().getByPlaceholder('Search mail and people').inputValue())
    .toContain('- Send the tide table to the club — Grace Adeyemi')
  await page().keyboard.press('Escape')
})

test('an out-of-office event shows which meetings it has declined, and the user can still accept them', async () => {
  const { requests } = screen.app.backend
  const reads = () => requests.to('GET /api/ai-calendar/events/{id}/declined-meetings').length
  // The title must open the button's name and the remark must end it. What stands between them may
  // vary.
  const declined = (title: string) => button(new RegExp(`^${title}, .*Declined automatically$`))
  const [open, calledOff] = ['Budget of the library extension', 'Samples of the cladding']

  await showEvent('Away: walking in the hills')
  await declined(calledOff).click()
  await page().getByRole('dialog', { name: calledOff }).getByText('You were out of office').waitFor()
  await page().keyboard.press('Escape')

  // The events are read again, and the block stays.
  const lists = requests.to('GET /api/ai-calendar/events').length
  await button(/^Mail$/).click()
  await button(/^Calendar$/).click()
  // Waits for one request more than were counted before the switch, so an earlier read cannot
  // satisfy it.
  await requests.waitFor('GET /api/ai-calendar/events', lists + 1)
  await declined(open).click()
  // Still one read, although the events have been fetched again and the block has been opened once
  // more.
  expect(reads()).toBe(1)

  await button(/^Accept$/).click()
  // Asks the backend, so the answer must have been stored and not merely shown.
  await expect.poll(() => findEvent(open).my_response_status).toBe('accepted')
  await page().keyboard.press('Escape')
  await declined(open).waitFor({ state: 'detached' })
  await page().locator('.day-column [data-event-id]', { hasText: open }).waitFor()
})
