/*
 * Lets a guest book a time on the published page in a separate browser and checks the result
 * through the app's bridge. The event type is created first, since its public address is what the
 * guest opens. readWindow is called before and after the cancellation, so the same two views,
 * bookings and calendar events, are compared both times. The last part has the local server refuse
 * requests with a series of error codes and checks that they reach the page unchanged.
 */
import { chromium } from 'playwright'
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { findBrowser } from '#platform/browser/find-browser.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { afterUse } from './support/after-use.ts'
import { listEvents } from './support/app/list-events.ts'
import { startApp } from './support/app/start-app.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const API = '/api/ai-calendar/scheduling'
/**
 * The order counts, because the planned answers are used up one by one and the codes seen are
 * compared with this list as a whole.
 */
const CODES = [
  'scheduling_conflict',
  'scheduling_not_found',
  'scheduling_owner_immutable',
  'scheduling_projection_failed',
  'scheduling_storage_unavailable',
  'scheduling_configuration_incomplete',
  'scheduling_consent_not_ready',
  'scheduling_hosts_present',
  'scheduling_invite_ineligible',
  'scheduling_invite_not_pending',
  'scheduling_invite_cap_exceeded',
  'scheduling_grant_not_applicable',
  'scheduling_cohost_v2_disabled',
]

test('a guest books a time in the browser, and the window lists it until it is cancelled', async () => {
  const userBrowser = createUserBrowser()
  const app = await startApp({ environment: userBrowser.environment, sample: { messagesPerMailbox: 1 } })
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await userBrowser.signIn(app, 'Mara Ellison')
  await app.page().getByRole('button', { name: 'Calendar', exact: true }).waitFor()

  const address = await app.page().evaluate(async () => {
    const { calendar } = vedovudBridge
    const created = await calendar.createSchedulingEventType({ name: 'Portfolio review', minNoticeHours: 0 })
    const info = await calendar.schedulingLinkInfo()
    // An error thrown in the page fails the test, and the text shows both answers, so that the
    // failing call can be told.
    if (!created.success || !info.success) throw new Error(JSON.stringify([created, info]))
    return info.data.links.find(link => link.eventTypeId === created.data.id)?.publicUrl ?? ''
  })

  const guestBrowser = await chromium.launch({ executablePath: findBrowser() })
  // Registered right after the launch, so that the browser is closed even if a later step fails.
  afterUse(() => guestBrowser.close())
  // A time zone that differs from the UTC used for the event query, so the booking has to carry
  // the guest's own zone.
  const page = await guestBrowser.newPage({ timezoneId: 'Australia/Lord_Howe' })
  await page.goto(address)
  // Takes the last time, because the first one may begin while the form is being filled in.
  const slot = page.locator('nav a').last()
  // Read before the click leaves the page. It serves afterwards to check that this very time is no
  // longer offered.
  const path = (await slot.getAttribute('href')) ?? ''
  await slot.click()
  await page.getByLabel('Your name').fill('Ada Quill')
  await page.getByLabel('Your address').fill('ada@quill.example')
  await page.getByRole('button', { name: 'Book' }).click()
  await page.getByRole('heading', { name: 'Booked' }).waitFor()
  await page.goto(address)
  expect(await page.locator(`a[href="${path}"]`).count()).toBe(0)

  // Returns the confirmed bookings and the titles of the coming 30 days that name the guest. The
  // filter keeps the sample's other events out of the comparison.
  const readWindow = async () => {
    const bookings = await app.page().evaluate(async () => {
      const listed = await vedovudBridge.calendar.listSchedulingBookings({ status: 'confirmed' })
      if (!listed.success) throw new Error(listed.error.message)
      return listed.data
    })
    const end = new Date(Date.now() + 30 * 24 * 60 * 60 * 1000).toISOString()
    const events = await listEvents(app.page(), { start: new Date().toISOString(), end, timezone: 'UTC' })
    const titles = events.map(({ title }) => title)
    return { bookings, titles: titles.filter(title => title.includes('Ada Quill')) }
  }
  const booked = await readWindow()
  // Arrays must match in length here too, so there is exactly one booking and one event for it.
  expect(booked).toMatchObject({
    bookings: [{ inviteeEmail: 'ada@quill.example', inviteeTimezone: 'Australia/Lord_Howe' }],
    titles: ['Portfolio review: Ada Quill'],
  })
  const cancelled = await app
    .page()
    .evaluate(id => vedovudBridge.calendar.cancelSchedulingBooking(id), booked.bookings[0]?.id ?? '')
  // The cancellation must also have reached the calendar, which the next read confirms with two
  // empty lists.
  expect(cancelled).toEqual({ success: true, data: { calendarSyncFailed: false } })
  expect(await readWindow()).toEqual({ bookings: [], titles: [] })

  // Plans one refusal per code. The status is 409 throughout, so the code can be told only from
  // the body of the answer.
  for (const error of CODES)
    app.backend.faults.plan(`GET ${API}/event-types/{id}`, { answer: json({ status: 1, error }, 409) })
  // The number is passed in because the function runs in the page, where CODES does not exist.
  const codes = await app.page().evaluate(async count => {
    const seen: unknown[] = []
    while (seen.length < count) {
      // The requests go out one after the other, which keeps the codes in the planned order. An
      // unexpected success adds true to the list and so fails the comparison.
      const answer = await vedovudBridge.calendar.getSchedulingEventType('x')
      seen.push(answer.success || answer.error.code)
    }
    return seen
  }, CODES.length)
  expect(codes).toEqual(CODES)
})
