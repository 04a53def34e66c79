/*
 * Runs the event editor in a browser page and offers it proposals in the form of calendar files,
 * then checks what the fields, the review region and the fake server hold. Each test opens its own
 * card through openReview and mostly waits for loading to end before it proposes anything. The
 * tests cover conflicts with the user's edits, refused proposals, late loading, derived end times,
 * saving, and the way back, where the assistant is handed the event.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { parseQorcalFile } from '#shared/agent/calendar-action-file.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { edit, openCard } from '#tests/support/page/calendar-card.ts'
import { buildAttachCalendarPayload } from '../event/agent-attachment.ts'

const PATH = 'changed.qorcal'
/**
 * Ben is optional and Cy is not, so a proposed list without Cy would remove a guest.
 */
const EVENT = {
  title: 'Planning',
  location: 'Kitchen',
  attendees: [
    { email: 'ben@example.com', optional: true },
    { email: 'cy@example.com', optional: false },
  ],
} as const satisfies Partial<CalendarEvent>

/** Opens the editor of the event and offers it the assistant's proposal. */
const openReview = async (
  fields: Partial<CalendarEvent> = {},
  answers: Parameters<typeof openCard>[1] = {},
) => {
  // The same fields go into the stored event and the edited one, so the card starts without
  // unsaved changes.
  const event = exampleEvent({ ...EVENT, accountEmail: 'ada@example.com', ...fields })
  const agentPayload = buildAttachCalendarPayload(event, [])
  const opened = await openCard(
    { event: edit({ ...EVENT, ...fields }), calendarEvent: event, agentPayload },
    { ...event, ...answers },
  )
  const propose = (values: Readonly<Record<string, string>>): boolean | undefined => {
    // The values come last so that a test can replace the provider or the event id. A name that is
    // not given has no element in the file, and a missing summary or attendees element proposes
    // nothing for that field.
    const stated = { action: 'modify', provider: 'google', 'event-id': 'event', ...values }
    const content = Object.entries(stated)
      .map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
      .join('\n')
    // The result tells whether the proposal was taken up, not whether it was applied: a refused
    // one also gives true and shows an alert.
    return opened.card.value?.previewAgentDraft({ content, projectId: 'project', path: PATH })
  }
  return { ...opened, propose }
}

const title = page.getByRole('textbox', { name: 'Title' })
const location = page.getByRole('combobox', { name: 'Location' })
const start = page.getByRole('combobox', { name: 'Start time' })
const review = page.getByRole('region', { name: 'Proposed by the assistant' })
const save = page.getByRole('button', { name: 'Save', exact: true })
const undo = page.getByRole('button', { name: 'Undo all' })
const remove = page.getByRole('button', { name: 'Remove and save' })
const loading = page.getByRole('status', { name: 'Loading…' })
/**
 * Counts at the moment of the call, so a check that follows an interaction has to poll it.
 */
const marked = () => page.getByRole('img', { name: /filled in by the assistant/ }).elements().length
/** Removes the characters that isolate the direction of inserted texts. */
const reviewText = () => review.element().textContent.replace(/[\u2068\u2069]/g, '')
const untilRead = () => expect.poll(() => loading.elements()).toEqual([])

test("a proposal does not replace the user's changes or remove guests, and undoing it keeps later changes", async () => {
  const { propose, tracked } = await openReview()
  await untilRead()
  // Edited before the proposal arrives, so the title belongs to the user and is not overwritten.
  await title.fill('Mine')
  expect(
    propose({
      summary: 'Theirs',
      location: 'Garden',
      'start-time': '2024-05-06T20:00',
      'end-time': '2024-05-06T21:00',
      attendees: 'ben@example.com, zoe@example.com',
    }),
  ).toBe(true)
  await expect.element(location).toHaveValue('Garden')
  await expect.element(start).toHaveValue('8:00 PM')
  await expect.element(title).toHaveValue('Mine')
  // The proposed list leaves Cy out, so the guests stay as they were and are listed for the user
  // to decide.
  await expect.element(page.getByText('cy@example.com')).toBeVisible()
  await expect.poll(reviewText).toContain('Filled in: Location, Start time')
  await expect.poll(reviewText).toMatch(/Left as you had it.*Title\s*Guests/)
  expect(marked()).toBe(2)
  // Fields that were left alone are tracked too, in the order in which readProposals adds them
  // rather than the order in the file.
  expect(JSON.stringify(tracked)).toContain('"fields":"summary,location,attendees,when"')

  // Accepting the guests takes the proposed list as a whole: Zoe comes in and Cy goes.
  await page.getByRole('button', { name: 'Use the new value: Guests' }).click()
  await expect.element(undo).toHaveFocus()
  await expect.element(page.getByText('zoe@example.com')).toBeVisible()
  expect(page.getByText('cy@example.com').elements()).toEqual([])

  // Typing over a proposed value makes it the user's own, so the undo below must keep Shed while
  // the start returns to 7:00 PM.
  await location.fill('Shed')
  await expect.poll(marked).toBe(2)
  await undo.click()
  await expect.element(title).toHaveFocus()
  await expect.element(start).toHaveValue('7:00 PM')
  await expect.element(page.getByText('cy@example.com')).toBeVisible()
  await expect.element(location).toHaveValue('Shed')
  await expect.element(title).toHaveValue('Mine')
  expect(review.elements()).toEqual([])
})

test("a second proposal starts from the user's own values, and its file records that it was saved", async () => {
  const { propose, server, results, card } = await openReview()
  await untilRead()
  propose({ location: 'Garden', summary: 'First' })
  // This replaces the first proposal instead of adding to it. The location is not mentioned, so it
  // returns to Kitchen, and First does not count as an edit of the user. All present guests are
  // listed, so the new list is filled in directly.
  propose({ summary: 'Second', attendees: 'ben@example.com, cy@example.com, zoe@example.com' })
  await expect.element(location).toHaveValue('Kitchen')
  await expect.element(title).toHaveValue('Second')
  expect(card.value?.hasUnsavedChanges()).toBe(true)
  await save.click()
  await expect.poll(() => results).toMatchObject([{ agentDraftConfirmed: true }])
  expect(server.confirmed).toMatchObject([
    { title: 'Second', attendeeChanges: { add: ['zoe@example.com'], remove: [] } },
  ])
  // The saved file holds the event as confirmed, including the location that the second proposal
  // never stated.
  await expect
    .poll(() => parseQorcalFile(server.files.get(PATH) ?? ''))
    .toMatchObject({
      summary: 'Second',
      location: 'Kitchen',
      confirmedAt: expect.any(String),
    })
  expect(propose({ summary: 'Third' })).toBe(false)
})

// The last two rows share a message because readProposals returns null for both: the end at 01:00
// lies before the event's own start, and the zone is not known.
test.for([
  ['another event', { 'event-id': 'other' }, 'This proposal is for another event.'],
  ['another account', { account: 'ben@example.com' }, 'This proposal is for another event.'],
  ['another calendar', { 'calendar-id': 'home' }, 'This proposal is for another event.'],
  ['what was saved', { 'confirmed-at': '2024-05-05T10:00:00Z' }, 'This proposal has been saved already.'],
  ['an unknown reach', { scope: 'every' }, 'This calendar does not support that change.'],
  ['an end before the start', { 'end-time': '2024-05-06T01:00' }, 'Enter a time such as 9:30'],
  ['an unknown zone', { 'time-zone-name': 'Mars' }, 'Enter a time such as 9:30'],
] as const)('a proposal for %s changes nothing', async ([, values, message]) => {
  // Only the row with a scope needs a recurring event.
  const { propose, card } = await openReview({ recurring: 'scope' in values })
  await untilRead()
  // The valid summary shows that a proposal is refused as a whole, not field by field.
  expect(propose({ summary: 'Theirs', ...values })).toBe(true)
  await expect.element(page.getByRole('alert')).toHaveTextContent(message)
  await expect.element(title).toHaveValue('Planning')
  expect(card.value?.hasUnsavedChanges()).toBe(false)
})

test.for(['single', 'none'])('a proposal for a single event is accepted with the scope %s', async scope => {
  const { propose } = await openReview({ source: 'caldav' })
  await untilRead()
  // The provider has to be stated here to match the source of the event, as the default is google.
  expect(propose({ provider: 'caldav', summary: 'Theirs', scope })).toBe(true)
  await expect.element(title).toHaveValue('Theirs')
})

test('a proposal that arrives while the event is loading waits for it', async () => {
  // The event keeps loading until the test resolves this promise.
  const late = Promise.withResolvers<void>()
  const { propose } = await openReview({ description: 'Old' }, { background: late.promise })
  await expect.element(loading).toBeVisible()
  expect(propose({ summary: 'Theirs', description: 'New text' })).toBe(true)
  await expect.element(save).toBeDisabled()
  await expect.element(title).toHaveValue('Planning')
  late.resolve()
  await expect.element(title).toHaveValue('Theirs')
  const description = page.getByRole('textbox', { name: 'Add a description' })
  await expect.element(description).toHaveTextContent('New text')
  expect(marked()).toBe(2)
  // Undo returns to the loaded description, so the value to restore is not lost by proposing
  // early.
  await undo.click()
  await expect.element(description).toHaveTextContent('Old')
})

// The first event lasts an hour and keeps that length, from 9:30 to 10:30 PM. In the second, a
// time of day ends the all-day state, and the end falls half an hour after the start instead of
// days later.
test.for([
  ['an event', {}, '10:30 PM'],
  ['whole days', { allDay: true, startTime: '2024-05-06', endTime: '2024-05-08' }, '10:00 PM'],
] as const)('%s with only a new start proposed ends after that start', async ([, times, end]) => {
  const { propose } = await openReview(times)
  await untilRead()
  propose({ 'start-time': '2024-05-06T21:30' })
  await expect.element(start).toHaveValue('9:30 PM')
  await expect.element(page.getByRole('combobox', { name: 'End time' })).toHaveValue(end)
})

// The length in whole days is kept. An event from May 6 to 7 that moves to May 8 ends on May 9,
// and one within a single day stays on one day.
test.for([
  ['2024-05-03', '2024-05-06', '2024-05-03'],
  ['2024-05-08', '2024-05-07', '2024-05-09'],
])('whole days from %s for an event until %s end with %s', async ([firstDay = '', end, lastDay]) => {
  const { propose, server } = await openReview({ endTime: `${end}T11:00:00Z` })
  await untilRead()
  propose({ 'all-day': 'true', 'start-time': firstDay })
  await save.click()
  await expect.poll(() => server.confirmed).toMatchObject([{ startTime: firstDay, endTime: lastDay }])
})

// A stated end is read as the day after the last one, so June 5 gives June 4. An end equal to the
// start would fall on June 2 and is raised to June 3.
test.for([
  ['2024-06-05', '2024-06-04'],
  ['2024-06-03', '2024-06-03'],
])('whole days until %s end with %s', async ([end = '', lastDay]) => {
  const { propose, server } = await openReview()
  await untilRead()
  propose({ 'all-day': 'true', 'start-time': '2024-06-03', 'end-time': end })
  await save.click()
  await expect
    .poll(() => server.confirmed)
    .toMatchObject([{ startTime: '2024-06-03', endTime: lastDay, isAllDay: true }])
  await expect
    .poll(() => parseQorcalFile(server.files.get(PATH) ?? ''))
    .toMatchObject({ startTime: '2024-06-03T00:00', endTime: `${lastDay}T00:00`, allDay: true })
})

test('the online meeting of a whole series is removed after the user has confirmed what is shown', async () => {
  const series = { recurring: true, recurringEventId: 'series' } as const
  const { propose, server } = await openReview(series, {
    meetingInfo: { meetingInfoSource: 'structured' } as CalendarEvent['meetingInfo'],
  })
  await untilRead()
  propose({ scope: 'all', 'online-meeting': 'false' })
  await expect.poll(reviewText).toContain('Filled in: Online meeting, Applies to')
  await save.click()
  await expect.element(remove).toBeVisible()
  // A proposal that arrives during the confirmation closes it, since the user would otherwise
  // agree to a summary not yet seen. Nothing has been sent by then, and saving asks again.
  expect(propose({ scope: 'all', 'online-meeting': 'false', summary: 'Unseen' })).toBe(true)
  await expect.poll(() => remove.elements()).toEqual([])
  expect(server.confirmed).toEqual([])
  await save.click()
  await remove.click()
  await expect.poll(() => server.confirmed).toMatchObject([{ scope: 'all', addOnlineMeeting: false }])
})

test('the assistant receives the event with its unsaved changes', async () => {
  const { handedOver } = await openReview({ description: 'Old' })
  await untilRead()
  const handOver = page.getByRole('button', { name: 'Ask the assistant about this event' })
  await handOver.click()
  await expect.poll(() => handedOver).toHaveLength(1)
  await title.fill('Mine')
  // The address is only typed in, without a key to complete it, and still has to reach the
  // assistant.
  await page.getByRole('combobox', { name: 'Add guests' }).fill('zoe@example.com')
  await handOver.click()
  await expect.poll(() => handedOver).toHaveLength(2)
  const [untouched, changed] = handedOver
  expect(untouched).toMatchObject({ event_id: 'event', title: 'Planning', description: 'Old' })
  expect(untouched).not.toHaveProperty('pending_edit')
  // The top level shows the edited values, while pending_edit has null for the start because the
  // time was not changed.
  expect(changed).toMatchObject({
    title: 'Mine',
    attendees: ['ben@example.com', 'cy@example.com', 'zoe@example.com'],
    pending_edit: { title: 'Mine', startTime: null },
  })
})
