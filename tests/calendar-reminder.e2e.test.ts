/*
 * Checks that a desktop notice and an app link both open the calendar at the right event, even if
 * the view settings or the sidebar would hide it. Two events are written into the backend's
 * calendar, and the page's view settings are stored before the sign-in. The notice is tried first,
 * with its calendar still shown; then that calendar is switched off and the link is opened from
 * the mail view.
 */
import { test } from 'vitest'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { notificationState } from '#local-backend/mail/notification-state.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { startNoticeService } from './support/desktop/notice-service.ts'
import { openLink } from './support/desktop/user-desktop.ts'

test('a click on a reminder, and a link, lead from the mail to their event, also on a hidden day or in a hidden calendar', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5 })
  const { app } = screen
  const desktop = await startNoticeService(`${app.environment.DBUS_SESSION_BUS_ADDRESS}`)
  const calendar = await openCalendar(app.backend.store)
  const timezone = systemTimeZone()
  const today = Temporal.Now.plainDateISO(timezone)
  // Gives a Saturday 7 to 13 days ahead, so the event is outside the current week: a Monday (1)
  // adds 12 days, a Saturday (6) adds 7, and a Sunday (7 % 7 = 0) adds 13.
  const saturday = today.add({ days: 13 - (today.dayOfWeek % 7) })
  const createOn = (day: Temporal.PlainDate, title: string) => {
    const [start_time, end_time] = [`${day}T21:00:00`, `${day}T22:00:00`]
    const { event_id } = calendar.createEvent({ platform: 'google', title, timezone, start_time, end_time })
    return {
      event_id,
      occurred_at: day.toZonedDateTime({ timeZone: timezone, plainTime: '21:00' }).toInstant().toString(),
    }
  }
  const ferry = createOn(saturday, 'Night ferry')
  // Two days after the Saturday is a Monday, so this event falls in another week than the ferry.
  const concert = createOn(saturday.add({ days: 2 }), 'Concert')
  await app.page().evaluate(() => {
    localStorage.setItem('vedovud.calendar.hideWeekends', '1')
    localStorage.setItem('vedovud.calendar.collapseOffHours', '1')
  })
  await screen.signIn()
  // Makes the highlight last longer, because a busy machine can miss it.
  await screen.stretchTimers(3000)

  const located = (title: string) => app.page().locator('.is-located', { hasText: title })
  app.backend.store.of(notificationState).remind({ ...ferry, title: 'The ferry leaves' })
  desktop.click((await desktop.waitForNotice('The ferry leaves')).id)
  await located('Night ferry').waitFor()

  await app.page().getByRole('checkbox', { name: screen.gmail.owner.address }).click()
  // Returns to the mail, so that the link has to open the calendar itself.
  await app.page().getByRole('button', { name: 'Mail', exact: true }).click()
  const words = new URLSearchParams({
    page: 'calendar_event',
    event_id: concert.event_id,
    calendar_provider: 'google',
  })
  await openLink(app, `vedovud://open_local_page?${words}`)
  await located('Concert').waitFor()
})
