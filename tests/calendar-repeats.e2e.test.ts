// Repeating events, from the fields of the card to the calendar and back.

import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { SAMPLE_CALENDAR_SERVERS } from '#local-backend/sample/calendars/sources.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { WEEKDAY_CODES } from '#shared/calendar/recurrence.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const CHANGE_EVENT = 'PUT /api/ai-calendar/events/{id}'
const READ_EVENT = 'GET /api/ai-calendar/events/{id}'
/**
 * Monday comes first, because the test uses positions in this list to pick from WEEKDAY_CODES as
 * well.
 */
const WEEKDAY_NAMES = ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday']

const openCard = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5, isLifelike: true })
  const { app } = screen
  const page = app.page()
  // Shows some days from today on, because a new event begins at the next full hour, which can be tomorrow.
  await page.evaluate(() => localStorage.setItem('vedovud.calendar.daysShown', '3'))
  await screen.signIn()
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  return { app, page, ...cardOn(page) }
}

/**
 * Bundles the locators of the event card. Playwright looks them up at each use, so one set serves
 * every card that is opened and closed during a test.
 */
const cardOn = (page: Page) => {
  const card = page.getByRole('dialog')
  return {
    card,
    title: card.getByRole('textbox', { name: 'Title' }),
    choice: (name: string | RegExp) => card.getByRole('radio', { name }),
    select: (list: string, option: string) =>
      card.getByRole('combobox', { name: list, exact: true }).selectOption(option),
    async save(): Promise<void> {
      // The button is called "Create event" for a new event and "Save" for an existing one. The
      // anchors keep longer names that merely contain these words from matching.
      await card.getByRole('button', { name: /^(Create event|Save)$/ }).click()
      await card.waitFor({ state: 'detached' })
    },
    // A series puts several chips with the same title into the visible days, so the first one is
    // taken.
    chip: (name: string) => page.locator('.day-column [data-event-id]', { hasText: name }).first(),
  }
}

test('rules of all kinds are saved and read back, in calendars of every provider', async () => {
  const { page, card, title, choice, select, save, chip } = await openCard()
  const { host = '', username = '', password = '' } = SAMPLE_CALENDAR_SERVERS[1] ?? {}
  const server = { url: `https://${host}/`, username, password, displayName: null, providerId: null }
  // The page connects the CalDAV account through the bridge. The login is passed as an argument,
  // because a function that runs in the page cannot see the variables of the test.
  await page.evaluate(login => vedovudBridge.calendar.connectSource({ kind: 'caldav', ...login }), server)
  const menuOf = (group: string) => page.getByRole('group', { name: group }).getByRole('menuitemradio')

  // Each provider goes through the same chain on one series: daily with a count, weekly with an
  // end date, then monthly without an end. Each step starts from the rule that the step before has
  // saved.
  for (const [platform, target] of [
    ['google', menuOf('mara.ellison@mailmoor.example').first()],
    ['outlook', menuOf('m.ellison@ellison-partner.example').first()],
    ['caldav', page.getByRole('menuitemradio', { name: 'Training' })],
  ] as const) {
    const name = `Rehearsal ${platform}`
    await page.getByRole('button', { name: 'New event' }).click()
    await title.fill(name)
    // Uses the keyboard, because the notice about the last change can cover the buttons.
    await card.getByRole('button', { name: 'Calendar', exact: true }).press('Enter')
    await target.press('Enter')
    await choice('Daily').click()
    // The repetition is also shown beside the times.
    await card.getByText('Daily', { exact: true }).nth(1).waitFor()
    await choice('Custom').click()
    await select('Ends', 'After a number of times')
    await card.getByRole('textbox', { name: 'Number of times' }).fill('4')
    await save()

    // The chip carries the id of one date of the series; the id of the series itself comes from
    // reading that date.
    const dateId = `${await chip(name).getAttribute('data-event-id')}`
    const readEvent = async (eventId: string) => {
      const event = await page.evaluate(asked => vedovudBridge.calendar.getEvent(asked), {
        eventId,
        platform,
      })
      return event.success ? event.data : null
    }
    // Reads the series by its id, because the new rule can leave out its first date.
    const seriesId = `${(await readEvent(dateId))?.recurringEventId}`
    const readRule = async () => (await readEvent(seriesId))?.recurrenceRule
    // Waiting for the summary of the rule proves that the saved rule has reached the card before
    // its fields are changed.
    const open = async (words: string | RegExp): Promise<void> => {
      await chip(name).dblclick()
      await card.getByText(words).waitFor()
    }
    await expect.poll(readRule).toEqual({ frequency: 'daily', interval: 1, count: 4 })

    await open('Every day · 4 times')
    await select('Unit of the interval', 'week')
    const start = await card.getByRole('button', { name: /^Start date/ }).textContent()
    // The button's text starts with the short weekday, so the first three letters of each name are
    // compared. The result is 0 for Monday up to 6 for Sunday.
    const weekday = WEEKDAY_NAMES.findIndex(day => start?.trim().startsWith(day.slice(0, 3)))
    // The remainder wraps the week: after Sunday, (6 + 1) % 7 gives 0, which is Monday.
    const nextDay = (weekday + 1) % 7
    await card.getByRole('button', { name: WEEKDAY_NAMES[nextDay] ?? '' }).click()
    await select('Ends', 'On a date')
    const lastDate = card.getByRole('button', { name: /^Last date/ })
    await lastDate.press('Enter')
    // The locator is looked up again for the second key press, so Enter lands on the day that
    // PageDown has moved to, not on the day that was current before.
    const pickedDay = page.getByRole('dialog', { name: 'Last date' }).locator('table [tabindex="0"]')
    await pickedDay.press('PageDown')
    await pickedDay.press('Enter')
    // Keeps what follows the first comma and space, which drops the weekday from the button's
    // text.
    const [, lastDay = ''] = /, (.*)/.exec((await lastDate.textContent()) ?? '') ?? []
    // Reading the text as UTC keeps the day: local midnight in a zone ahead of UTC would turn into
    // the day before. If no date was found, the parsed date is invalid, toJSON gives null and the
    // test stops here.
    const until = new Date(`${lastDay} UTC`).toJSON().slice(0, 10)
    await save()
    // Filtering keeps the order of WEEKDAY_CODES, not the order of the clicks. For a start on
    // Sunday, Monday therefore comes first in the expected list.
    const weekdays = WEEKDAY_CODES.filter((_, index) => index === weekday || index === nextDay)
    // The exact comparison also shows that the count of the daily rule is gone, now that an end
    // date has replaced it.
    await expect.poll(readRule).toEqual({ frequency: 'weekly', interval: 1, weekdays, until })

    await open(new RegExp(`Every week · .* · until ${lastDay.trim()}`))
    await select('Unit of the interval', 'month')
    await select('Ends', 'Never')
    await select('Which one of the month', 'last')
    await select('Weekday', 'Friday')
    await save()
    await expect
      .poll(readRule)
      .toEqual({ frequency: 'monthly', interval: 1, index: 'last', weekdays: ['FR'] })
  }
})

test('an edited series keeps a rule that loads late, unless the user has ended the repetition', async () => {
  const { app, page, card, title, choice, save, chip } = await openCard()
  const calendar = await openCalendar(app.backend.store)
  const tomorrow = Temporal.Now.plainDateISO('UTC').add({ days: 1 })
  const { event_id: eventId } = calendar.createEvent({
    platform: 'google',
    title: 'Choir',
    start_time: `${tomorrow}T09:00:00`,
    end_time: `${tomorrow}T10:00:00`,
    timezone: 'UTC',
    recurrence: { frequency: 'daily', interval: 1 },
  })
  // Reads the bodies of the change requests in the order they arrived, so index 0 is the first
  // save and index 1 the second.
  const sent = () =>
    app.backend.requests.to(CHANGE_EVENT).map(({ body }) => JSON.parse(body.toString()) as object)

  // Holds back every read of a single event until the returned function is called. That function
  // withdraws the plan first, so that later reads are not caught, and then lets the waiting ones
  // finish.
  const holdReads = () => {
    const { promise: heldUntil, resolve } = Promise.withResolvers<void>()
    const withdraw = app.backend.faults.plan(READ_EVENT, { heldUntil }, Number.POSITIVE_INFINITY)
    return () => {
      withdraw()
      resolve()
    }
  }

  // The reads must be held before the card opens, or the rule could arrive before the title is
  // saved.
  const letFirstReadThrough = holdReads()
  await chip('Choir').dblclick()
  await card.getByText('This event belongs to a series').waitFor()
  await title.fill('Choir and tea')
  await save()
  letFirstReadThrough()
  expect(sent()).toEqual([expect.objectContaining({ title: 'Choir and tea' })])
  // The rule was still unknown when the card was saved, so the request must leave the field out. A
  // null here would end the series, as the last step of this test shows.
  expect(sent()[0]).not.toHaveProperty('recurrence')
  expect(calendar.readEvent(eventId, 'google')).toMatchObject({ recurrence_rule: { frequency: 'daily' } })

  const letSecondReadThrough = holdReads()
  // The name "Choir" also matches the renamed "Choir and tea", so that one is excluded to reach a
  // date that still has the old title.
  await page
    .locator('.day-column [data-event-id]', { hasText: 'Choir', hasNotText: 'tea' })
    .first()
    .dblclick()
  await choice('Does not repeat').click()
  await card.getByRole('status', { name: 'Loading…' }).waitFor()
  letSecondReadThrough()
  await card.getByRole('status', { name: 'Loading…' }).waitFor({ state: 'detached' })
  // The daily rule has arrived by now, and it must not overwrite the choice that the user made
  // while it was loading.
  expect(await choice('Does not repeat').isChecked()).toBe(true)
  await choice('The whole series').click()
  await save()
  // An explicit null removes the repetition, unlike the missing field in the first save.
  expect(sent()[1]).toMatchObject({ recurrence: null })
})
