/*
 * Starts a group chat from a calendar event and follows the invitations to the guests who are not
 * yet in it. The event is put into the backend before the sign-in, and the page does the rest
 * through the event's menu. Planned faults hold back the first four answers, which shows how many
 * invitations are under way at a time and what happens when one is never answered. At the end, the
 * chat opens in the user's browser.
 */
import { expect, test } from 'vitest'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { meetingChats } from '#local-backend/team-chat/meeting-groups.ts'
import { teamChat } from '#local-backend/team-chat/team-chat.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const INVITE = 'POST /api/digital-employee/servers/{id}/invites'

const COLLEAGUE = 'e.aydin@ellison-partner.example'
const STRANGER = 'guest@outside.test'
const INVITED_BEFORE = 'guest9@mail.example'
/**
 * Nine guests in all: seven ordinary ones, one who already has an invitation, and one from
 * outside. The colleague is left out, because the test expects no invitation for that address.
 */
const GUESTS = [
  ...Array.from({ length: 7 }, (_, index) => `guest${index + 1}@mail.example`),
  INVITED_BEFORE,
  STRANGER,
]

test('a meeting gets its group chat, which opens in the browser, and the other guests are invited', async () => {
  const { app, browser, signIn } = await createMailScreen({ messagesPerMailbox: 5 }, undefined, {
    calendarDezarudGroupChatEnabled: true,
  })
  const { store, faults, requests } = app.backend
  const timezone = systemTimeZone()
  // Uses the same time zone as the event, so that "today" is the same day for both, also around
  // midnight.
  const today = Temporal.Now.plainDateISO(timezone)
  const calendar = await openCalendar(store)
  calendar.createEvent({
    platform: 'google',
    title: 'Harbour review',
    timezone,
    start_time: `${today}T09:00:00`,
    end_time: `${today}T10:00:00`,
    attendees: [COLLEAGUE, ...GUESTS],
  })
  await signIn()
  const page = app.page()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const pickInDetails = async (item: string) => {
    await page.locator('.event-details').getByRole('button', { name: 'More', exact: true }).click()
    await page.getByRole('menuitem', { name: item }).click()
  }
  await button('Calendar').click()
  await page.locator('.day-column [data-event-id]', { hasText: 'Harbour review' }).click()
  await pickInDetails('Start a group chat')

  await page.getByText('Invite the others by e-mail?').waitFor()
  const chat = store.of(teamChat)
  const group = waitFor('the group', () =>
    chat.workspaces.flatMap(one => chat.channelsOf(one)).find(({ name }) => name === 'Harbour review'),
  )
  // Must happen before the button is pressed, so that the backend already knows this guest when
  // the page asks.
  store.of(meetingChats).invite(await group, INVITED_BEFORE)

  const gate = Promise.withResolvers<void>()
  // This promise never settles, so one invitation stays without an answer. The next plan holds
  // three more until the gate opens, which makes four.
  faults.plan(INVITE, { heldUntil: new Promise(() => {}) })
  faults.plan(INVITE, { heldUntil: gate.promise }, 3)
  await button('Invite').click()
  await waitFor('the first invitations', () => requests.to(INVITE).length === 4)
  // Any other request would have arrived before the answer to this one.
  await page.evaluate(() => vedovudBridge.nativeAgent.dezarudCalendarGroup('another meeting'))
  // Still four while all of them wait: the fifth is sent only when an answer makes room.
  expect(requests.to(INVITE)).toHaveLength(4)
  gate.resolve()
  // One of the seven ordinary guests gets no answer, which leaves 6 invited. That one, the guest
  // invited before and the stranger make up the 3.
  await page.getByText('6 invited, 3 could not be invited.').waitFor()
  for (const refused of [
    `Invited a short while ago: ${INVITED_BEFORE}`,
    `Outside your organization: ${STRANGER}`,
  ])
    expect(await page.getByText(refused).count()).toBe(1)
  // Nine requests for nine guests: the failed ones are not tried again.
  expect(requests.to(INVITE)).toHaveLength(GUESTS.length)

  await pickInDetails('Open the group chat')
  const address = await browser.nextPage()
  // The quotation marks are part of the page's HTML source, where they appear as entities.
  expect(await (await fetch(address)).text()).toContain('The guests of &quot;Harbour review&quot; talk here.')
})
