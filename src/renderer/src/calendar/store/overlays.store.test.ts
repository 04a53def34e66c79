/*
 * Checks how colleagues' calendars and public holidays are laid over the user's week, including
 * their colours, storage and behaviour at sign-out. `openOverlays` returns an opened store with
 * helpers; a test changes the store, lets `settle` wait for the requests, then reads the overlays
 * or `visibleEvents`. Order matters: overlay events show only after `grant`, and `goTo` comes
 * before `settle`, as a new week starts the loads to wait for. `main.calendar` replaces, holds or
 * counts answers, and `main.restartWindow` followed by `useCalendar` shows what `localStorage` has
 * kept.
 */
import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { ELIF, GRACE, JONAS } from '#local-backend/sample/recent/people.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { openWeek } from '#tests/support/store/open-calendar.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useCalendarCollabFeature } from '../collaboration-gate.ts'
import { useCreateTarget } from '../grid/drag/create-target.ts'
import { useCalendar } from './use-calendar.ts'

const HOLIDAYS = 'GET /holidays/PublicHolidays/{year}/{country}'
const [RED, GREEN] = ['#d50000', '#0b8043']

/** Opens the week of 7 March 2027, for a user who may see colleagues' calendars. */
const openOverlays = async () => {
  const opened = await openWeek()
  const { calendar, main, world } = opened
  // Access is a separate step, so that a test can also look at the store without it: the New Year
  // test expects no visible events before this has run.
  const grant = () => {
    localStorage.setItem('vedovud.calendar.collabOverride', '1')
    return useCalendarCollabFeature()
  }
  return {
    ...opened,
    grant,
    // Overlay requests are started without being awaited, so `isLoading` is watched instead. With
    // nothing loading the condition holds at once, so the requests must have started before this
    // is called.
    settle: () =>
      waitFor(
        'the overlays',
        () =>
          ![...calendar.colleagueOverlays, ...calendar.holidayOverlays].some(({ isLoading }) => isLoading),
      ),
    // The tick lets the store react to the new first day and start its requests. Without it, a
    // following `settle` could find nothing loading and return too early.
    goTo: async (firstDay: string) => {
      calendar.rangeFirstDay = firstDay
      await nextTick()
    },
    emails: () => calendar.colleagueOverlays.map(({ email }) => email),
    stored: (name: string) => localStorage.getItem(`vedovud.calendar.${name}`),
    asked: () => main.calendar.callsOf('colleagueEvents').length,
    // The year is the last path segment but one: a path ending in `/2027/DE` gives `2027`.
    askedYears: () => world.backend.requests.to(HOLIDAYS).map(({ path }) => path.split('/').at(-2)),
  }
}

test("each colleague's shared events appear in one colour for the visible week", async () => {
  const { calendar, grant, settle, goTo, main } = await openOverlays()
  const { viewEnabled } = grant()
  for (const email of [ELIF.address, JONAS.address, GRACE.address, 'nobody@x.example'])
    calendar.addColleague(` ${email.toUpperCase()} `)
  expect(calendar.addColleague('elif')).toBeUndefined()
  await settle()
  // Four outcomes in the order of adding: full details, busy times only, access refused, address
  // unknown. The last two stay in the list with an error code and no events.
  expect(
    calendar.colleagueOverlays.map(({ viewType, errorCode, events }) => viewType ?? [errorCode, events]),
  ).toEqual(['full', 'free_busy', ['colleague_calendar_forbidden', []], ['colleague_not_found', []]])

  const [elif, jonas] = calendar.colleagueOverlays
  const shown = () => new Set(calendar.visibleEvents.map(({ title, color }) => `${title} ${color}`))
  expect(shown()).toContain(`Desk time, no calls ${elif?.color}`)
  expect(shown()).toContain(`Busy ${jonas?.color}`)
  expect(elif?.color).not.toBe(jonas?.color)
  expect(calendar.visibleEvents.every(({ readOnly }) => readOnly)).toBe(true)

  calendar.setColleagueColor(ELIF.address, 'red')
  calendar.setColleagueColor(ELIF.address, RED)
  expect(shown()).toContain(`Desk time, no calls ${RED}`)
  calendar.toggleColleague(JONAS.address)
  expect([...shown()].filter(text => text.startsWith('Busy'))).toEqual([])
  const newEvents = useCreateTarget()
  // A new event invites the colleagues whose calendars are shown. Jonas is switched off, and the
  // two that failed to load are left out although they are visible.
  expect(newEvents.seedForNow().attendees).toEqual([ELIF.address])

  const requests = main.calendar.callsOf('colleagueEvents').length
  await goTo('2027-03-14')
  await settle()
  const asked = main.calendar.callsOf('colleagueEvents').slice(requests)
  // Three of four: `refreshColleagues` skips the hidden Jonas but asks again for the two that
  // failed.
  expect(asked).toHaveLength(3)
  expect(asked[0]).toMatchObject({ email: ELIF.address, start: '2027-03-14T00:00:00.000Z' })

  viewEnabled.value = false
  await goTo('2027-03-21')
  expect([shown().size, main.calendar.callsOf('colleagueEvents').length]).toEqual([0, requests + 3])
  expect(newEvents.seedForNow().attendees).toEqual([])
  viewEnabled.value = true
  await waitFor('the colleagues again', () => shown().size > 0)
})

test('a colleague who could not be loaded without a network appears once the servers answer', async () => {
  const { calendar, grant, settle, main } = await openOverlays()
  grant()
  const answerAgain = main.calendar.intercept('colleagueEvents', async () => ({
    success: false,
    error: { message: 'No connection' },
  }))
  calendar.addColleague(ELIF.address)
  await settle()
  expect(calendar.colleagueOverlays).toMatchObject([{ errorCode: 'colleague_fetch_failed', events: [] }])
  answerAgain()
  // Elif is asked for again because she is visible, not loading and has no events. While her first
  // request was running she would be passed over, hence the `settle` above.
  await calendar.loadMissing()
  await settle()
  expect(calendar.colleagueOverlays).toMatchObject([{ errorCode: null, viewType: 'full' }])
})

test("a colleague's new meeting appears while the week stays open, and a failed request removes none", async () => {
  const { calendar, grant, settle, main, asked } = await openOverlays()
  grant()
  calendar.addColleague(ELIF.address)
  await calendar.init()
  await settle()
  const titles = () => calendar.colleagueOverlays[0]?.events.map(({ title }) => title) ?? []
  const [known, startedAt, before] = [titles(), Date.now(), asked()]
  // Less than three minutes after the last read, so `refreshOldColleagues` returns without a
  // request.
  await calendar.refreshQuietly()
  expect(asked()).toBe(before)

  const now = vi.spyOn(Date, 'now').mockReturnValue(startedAt + 5 * 60_000)
  const answerAgain = main.calendar.intercept('colleagueEvents', async () => ({
    success: false,
    error: { message: 'No connection' },
  }))
  await calendar.refreshQuietly()
  expect(asked()).toBe(before + 1)
  // Jonas's answer is shown together with the failed one or later, so the failure has been handled by then.
  calendar.addColleague(JONAS.address)
  await settle()
  expect(titles()).toEqual(known)

  answerAgain()
  // Passes the request on and keeps only the first real event, under a new title. The titles can
  // equal `['New']` only if the answer replaced the old events instead of adding to them.
  main.calendar.intercept('colleagueEvents', async answer => {
    const read = (await answer()) as { data: { events: readonly CalendarEvent[] } }
    return { ...read, data: { ...read.data, events: [{ ...read.data.events[0], title: 'New' }] } }
  })
  // The failed attempt has set `colleaguesReadAt` too, at five minutes. Ten minutes are five more,
  // again above the limit of three.
  now.mockReturnValue(startedAt + 10 * 60_000)
  await calendar.refreshQuietly()
  await expect.poll(titles).toEqual(['New'])
})

test('a preview is never stored, and disappears unless the user saves it', async () => {
  const { calendar, grant, settle, emails, stored, asked, main } = await openOverlays()
  grant()
  calendar.addColleague(JONAS.address)
  calendar.toggleColleague(JONAS.address)
  expect(calendar.previewColleague('grace')).toBeUndefined()
  expect(calendar.previewColleague(GRACE.address)).toBe('previewed')
  expect(calendar.previewColleague(ELIF.address, [], ' ')).toBe('previewed')
  const requests = asked()
  // Recognised as the same preview despite the capitals. It makes no request but fills in the
  // name, which was blank the first time.
  expect(calendar.previewColleague(ELIF.address.toUpperCase(), [], 'Elif')).toBe('already_previewed')
  expect([asked(), calendar.colleagueOverlays.at(-1)?.name]).toEqual([requests, 'Elif'])
  expect(calendar.previewColleague(JONAS.address)).toBe('already_saved')
  // Jonas was saved but hidden. Previewing him shows his calendar again and leaves him saved, so
  // discarding the previews later does not remove him.
  expect(calendar.colleagueOverlays[0]).toMatchObject({ visible: true, preview: false })
  await settle()
  // Grace gave no events and Jonas is no preview, so the keys are those of Elif, the last overlay.
  // Equal sizes also mean that no two of her events share a key.
  expect(calendar.previewColleagueEventKeys.size).toBe(calendar.colleagueOverlays.at(-1)?.events.length)
  calendar.setColleagueColor(ELIF.address, GREEN)
  expect(stored('colleagues')).toContain(JONAS.address)
  expect(stored('colleagues')).not.toMatch(new RegExp(`${ELIF.address}|${GRACE.address}`))

  // A kept preview moves behind the remaining ones: Grace stood before Elif until now.
  calendar.keepColleague(GRACE.address)
  expect(emails()).toEqual([JONAS.address, ELIF.address, GRACE.address])
  // The answer is held until the preview has been discarded, so its events are on their way to a
  // colleague who is no longer listed.
  const held = main.calendar.holdNext('colleagueEvents')
  calendar.previewColleague('nobody@x.example')
  await held.answered
  calendar.discardColleaguePreviews()
  held.release()
  expect(emails()).toEqual([JONAS.address, GRACE.address])
  calendar.removeColleaguePreview(GRACE.address)
  calendar.removeColleague(JONAS.address)
  main.restartWindow()
  expect(useCalendar().colleagueOverlays).toMatchObject([
    { email: GRACE.address, events: [], preview: false },
  ])
})

test('many colleagues are loaded a few at a time, and all of them arrive', async () => {
  const { calendar, settle, emails, stored, main } = await openOverlays()
  let [running, most] = [0, 0]
  // Counts the requests between start and answer. `most` is raised on entry, when the number
  // running has just grown.
  main.calendar.intercept('colleagueEvents', async answer => {
    most = Math.max(most, ++running)
    const result = await answer()
    running--
    return result
  })
  const people = Array.from({ length: 20 }, (_, number) => `person${number}@x.example`)
  for (const email of people) calendar.addColleague(email)
  await settle()
  expect(most).toBe(6)
  expect(new Set(calendar.colleagueOverlays.map(({ errorCode }) => errorCode))).toEqual(
    new Set(['colleague_not_found']),
  )
  expect(emails()).toEqual(people)
  expect(JSON.parse(stored('colleagues') ?? '')).toHaveLength(20)
})

test('in the week of New Year, holidays of both years appear, each on its own day in every zone', async () => {
  const { calendar, grant, settle, goTo, askedYears } = await openOverlays()
  await goTo('2026-12-27')
  calendar.addHolidayCountry('de')
  expect(calendar.addHolidayCountry('DEU')).toBeUndefined()
  await settle()
  expect(calendar.visibleEvents).toEqual([])
  grant()
  await nextTick()
  // Visits the next week and comes back, so 2027 is needed twice. The check below still expects
  // one request for each year.
  for (const firstDay of ['2027-01-03', '2026-12-27']) {
    await goTo(firstDay)
    await settle()
  }
  expect(askedYears().toSorted()).toEqual(['2026', '2027'])
  // One zone is ahead of UTC, the other behind. Taken as midnight UTC, New Year would slip to 31
  // December in Los Angeles. As a date it stays in column 5 of the week, since 27 December is
  // column 0.
  for (const zone of ['Asia/Tokyo', 'America/Los_Angeles']) {
    calendar.referenceTz = zone
    await nextTick()
    await settle()
    const bars = calendar.allDayEventSegments.map(({ ev, startIndex, span }) => [ev.title, startIndex, span])
    expect(bars).toEqual([['Neujahr', 5, 1]])
  }
  calendar.toggleHolidayCountry('de')
  expect(calendar.visibleEvents).toEqual([])
  calendar.removeHolidayCountry('de')
  expect(calendar.holidayOverlays).toEqual([])
})

test('the holidays of the new year appear once the servers answer, if only the old year could be loaded before', async () => {
  const { calendar, grant, settle, goTo, world } = await openOverlays()
  grant()
  await goTo('2026-12-20')
  calendar.addHolidayCountry('DE')
  await settle()
  world.backend.faults.plan(HOLIDAYS, { answer: { status: 503 } })
  await goTo('2026-12-27')
  await settle()
  const titles = () => calendar.allDayEventSegments.map(({ ev }) => ev.title)
  expect(titles()).toEqual([])
  // The overlay already holds the holidays of 2026, so looking for an empty list, as is done for
  // colleagues, would not reveal the missing year. `refreshHolidays` therefore runs without that
  // check.
  await calendar.loadMissing()
  await settle()
  expect(titles()).toEqual(['Neujahr'])
})

test("the next user keeps the countries, but not the previous user's colleagues", async () => {
  const { calendar, grant, settle, stored, main } = await openOverlays()
  grant()
  calendar.addColleague(ELIF.address)
  calendar.addHolidayCountry('DE')
  await settle()
  // Both answers are ready but withheld until the user has signed out, so they arrive for somebody
  // who is gone and must not fill the store.
  const held = (['colleagueEvents', 'publicHolidays'] as const).map(name => main.calendar.holdNext(name))
  void calendar.refresh()
  await Promise.all(held.map(({ answered }) => answered))
  main.signOut()
  for (const { release } of held) release()
  await nextTick()
  // The country stays, but without events, and it is not left marked as loading although its
  // request was under way at sign-out.
  const countries = [{ countryCode: 'DE', visible: true, events: [], isLoading: false }]
  expect([calendar.colleagueOverlays, stored('colleagues')]).toEqual([[], null])
  expect(calendar.holidayOverlays).toMatchObject(countries)
  main.restartWindow()
  expect(useCalendar()).toMatchObject({ colleagueOverlays: [], holidayOverlays: countries })
})

test('colleagues and holidays have different colours', async () => {
  const { calendar } = await openOverlays()
  for (const { address } of [ELIF, JONAS, GRACE]) calendar.addColleague(address)
  calendar.addHolidayCountry('DE')
  // Nothing is awaited before this: an overlay has its colour from the moment it is added.
  const colours = [...calendar.colleagueOverlays, ...calendar.holidayOverlays].map(({ color }) => color)
  expect(new Set(colours).size).toBe(4)
})

test('invalid stored values are omitted or corrected', async () => {
  const { main } = await openOverlays()
  const read = (colleagues: unknown, holidays: unknown) => {
    // `JSON.stringify(undefined)` returns undefined, so the fallback stores a lone `{`, which
    // cannot be parsed.
    localStorage.setItem('vedovud.calendar.colleagues', JSON.stringify(colleagues) ?? '{')
    localStorage.setItem('vedovud.calendar.holidays', JSON.stringify(holidays) ?? '{')
    main.restartWindow()
    const { colleagueOverlays, holidayOverlays } = useCalendar()
    return [
      colleagueOverlays.map(({ email, visible, color, name }) => [email, visible, color, name]),
      holidayOverlays.map(({ countryCode, visible, color }) => [countryCode, visible, color]),
    ]
  }
  for (const broken of [undefined, null, {}, 'text', 3, [null, 3, {}]])
    expect(read(broken, broken)).toEqual([[], []])
  // An address is put in lower case, a blank name becomes null, and the entry with an empty
  // address is dropped. A missing `visible` means shown for a colleague but hidden for a country.
  // Of the two entries for DE the first wins, so the result is false, and the lower-case `fr` is
  // dropped.
  expect(
    read(
      [
        { email: 'A@x.example', color: GREEN, name: ' ' },
        { email: '' },
        { email: 'b@x.example', visible: false },
      ],
      { countries: [{ countryCode: 'DE' }, { countryCode: 'DE', visible: true }, { countryCode: 'fr' }] },
    ),
  ).toEqual([
    [
      ['a@x.example', true, GREEN, null],
      ['b@x.example', false, '#f6bf26', null],
    ],
    [['DE', false, '#8e24aa']],
  ])
  // A single country outside a list is accepted as well, with `enabled` taken as its visibility.
  expect(read([], { countryCode: 'FR', enabled: true, color: GREEN })).toEqual([[], [['FR', true, GREEN]]])
})
