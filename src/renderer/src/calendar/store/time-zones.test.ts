/*
 * Runs the zone logic and the working day on real settings, with `localStorage`, the bridge and
 * the TZ variable stubbed. Changing TZ stands for a journey, which the code notices when the pane
 * becomes active or the window's clock moves on. Within a test `stored` survives, so calling
 * `openSettings` again acts as the next start. Tracked events collect in `events`, which lets the
 * tests count how often the banner was announced.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick, shallowReactive } from 'vue'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import { openSettings } from './settings.ts'
import { createWindowState } from './state.ts'
import { timeZones } from './time-zones.ts'
import { workingDay } from './working-day.ts'

const [BERLIN, TOKYO, NEW_YORK] = ['Europe/Berlin', 'Asia/Tokyo', 'America/New_York'] as const
const stored = new Map<string, string>()
let events: unknown[][] = []

beforeEach(() => {
  events = []
  stored.clear()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  })
  const event = async (...sent: unknown[]) => void events.push(sent)
  vi.stubGlobal(BRIDGE_GLOBAL, { tracking: { event } })
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
})

/** A calendar in Berlin's zone, on a computer in Berlin. */
const openZones = () => {
  vi.stubEnv('TZ', BERLIN)
  const settings = openSettings()
  Object.assign(settings, { referenceTz: BERLIN, acknowledgedSystemTz: BERLIN, pinnedTimezones: [BERLIN] })
  // The watcher on `now` fires only if this object is reactive; a plain window state would leave
  // the wake-up test without a check.
  const window = shallowReactive(createWindowState())
  const zones = timeZones({ settings, state: { plannerSelection: null }, window })
  const openPaneIn = (zone: string) => {
    vi.stubEnv('TZ', zone)
    // Only the activation checks the zone, so TZ has to be stubbed before it.
    zones.setCalendarPaneActive(false)
    zones.setCalendarPaneActive(true)
    return window.systemTzBannerZone
  }
  return { settings, window, zones, openPaneIn }
}

const eventNames = () => events.map(([name]) => name)

test('the calendar follows a computer that has travelled if the user agrees', () => {
  const { settings, zones, openPaneIn } = openZones()
  zones.addTimezone(TOKYO)
  zones.addTimezone(TOKYO)
  expect(openPaneIn(BERLIN)).toBeNull()
  // The second opening finds New York already on offer and tracks nothing, hence a single shown
  // event below.
  expect([openPaneIn(NEW_YORK), openPaneIn(NEW_YORK)]).toEqual([NEW_YORK, NEW_YORK])
  zones.acceptSystemTzUpdate()
  // The first acceptance cleared the banner, so this one returns early and tracks nothing.
  zones.acceptSystemTzUpdate()
  // New York takes Berlin's place at the front of the list, and Tokyo, added twice but pinned
  // once, stays behind it.
  expect(settings).toMatchObject({ referenceTz: NEW_YORK, pinnedTimezones: [NEW_YORK, TOKYO] })
  expect(openPaneIn(NEW_YORK)).toBeNull()
  expect(eventNames()).toEqual(['cal_tz_change_banner_shown', 'cal_tz_change_banner_accepted'])
  // Back home, the user is asked again.
  expect(openPaneIn(BERLIN)).toBe(BERLIN)
})

test('the offer ends when the user declines it, and when the computer returns or the calendar already has that zone', () => {
  const { settings, window, zones, openPaneIn } = openZones()
  openPaneIn(TOKYO)
  zones.declineSystemTzUpdate()
  expect([openPaneIn(TOKYO), settings.referenceTz]).toEqual([null, BERLIN])
  // Tokyo is the acknowledged zone by now, so Berlin ends the offer because it is still the
  // reference zone.
  expect([openPaneIn(NEW_YORK), openPaneIn(BERLIN)]).toEqual([NEW_YORK, null])

  openPaneIn(NEW_YORK)
  zones.setReferenceTz(NEW_YORK)
  expect([window.systemTzBannerZone, settings.acknowledgedSystemTz]).toEqual([null, NEW_YORK])
  // One for Tokyo and two for New York, since the return to Berlin had cleared the first New York
  // offer.
  expect(eventNames()).toEqual(Array(3).fill('cal_tz_change_banner_shown'))
})

test('a computer that travels while asleep, with the calendar on screen, is noticed when it wakes up', async () => {
  const { window, zones } = openZones()
  const wakeIn = async (zone: string) => {
    vi.stubEnv('TZ', zone)
    window.now += 60_000
    // Vue runs the watcher after the current tick, so the banner can be read only then.
    await nextTick()
    return window.systemTzBannerZone
  }
  expect(await wakeIn(TOKYO)).toBeNull()
  // Activating the pane while still in Tokyo would raise a banner at once, before any waking up.
  vi.stubEnv('TZ', BERLIN)
  zones.setCalendarPaneActive(true)
  expect(await wakeIn(NEW_YORK)).toBe(NEW_YORK)
})

test('a calendar that does not follow the computer does not do so at the next start either', () => {
  const [settings, window] = [openSettings(), createWindowState()]
  const zones = timeZones({ settings, state: { plannerSelection: null }, window })
  vi.stubEnv('TZ', TOKYO)
  zones.setCalendarPaneActive(true)
  const storedZone = () => stored.get('vedovud.calendar.referenceTimezone')
  // Showing the banner stores no reference zone; the entry appears only once the user declines.
  expect([window.systemTzBannerZone, storedZone()]).toEqual([TOKYO, undefined])
  zones.declineSystemTzUpdate()
  expect(storedZone()).toBe(JSON.stringify(settings.referenceTz))
})

test("the next start knows the computer's previous zone", () => {
  const settings = openSettings()
  const home = settings.referenceTz
  vi.stubEnv('TZ', home)
  const zones = timeZones({ settings, state: { plannerSelection: null }, window: createWindowState() })
  zones.setCalendarPaneActive(true)
  expect(stored.get('vedovud.calendar.acknowledgedTimezone')).toBe(JSON.stringify(home))

  // The calendar has followed the computer from Chatham, which is not pinned.
  stored.set('vedovud.calendar.acknowledgedTimezone', '"Pacific/Chatham"')
  stored.set('vedovud.calendar.pinnedTimezones', '["Pacific/Chatham","Pacific/Apia"]')
  // Opening the settings puts the present zone where the previous one stood, keeps Apia, and
  // acknowledges the present zone.
  expect(openSettings().pinnedTimezones).toEqual([home, 'Pacific/Apia'])
  expect(stored.get('vedovud.calendar.acknowledgedTimezone')).toBe(JSON.stringify(home))
})

test('a renamed zone is offered under its present name', () => {
  expect(openZones().openPaneIn('Asia/Calcutta')).toBe('Asia/Kolkata')
})

test('the reference zone is always pinned', () => {
  const { settings, zones } = openZones()
  zones.setReferenceTz(TOKYO)
  // Has no effect while Tokyo is the reference zone, which `setReferenceTz` has pinned after
  // Berlin.
  zones.removeTimezone(TOKYO)
  expect(settings.pinnedTimezones).toEqual([BERLIN, TOKYO])
  zones.removeTimezone(BERLIN)
  expect(settings.pinnedTimezones).toEqual([TOKYO])
  expect(openSettings()).toMatchObject({ referenceTz: TOKYO, pinnedTimezones: [TOKYO] })
})

test('a working day has whole hours within one day', () => {
  const settings = openSettings()
  const day = workingDay({ settings })
  const hours = () => [day.workHoursStart.value, day.workHoursEnd.value]
  // The first four are refused: an empty span, a half hour, a start below 0 and an end above 24.
  // The last equals the hours already set, so it tracks nothing either.
  for (const [start, end] of [
    [9, 9],
    [8.5, 17],
    [-1, 5],
    [3, 25],
    [8, 19],
  ] as const)
    day.setWorkHours(start, end)
  expect([hours(), events]).toEqual([[8, 19], []])
  day.setWorkHours(0, 24)
  // Off-hours are not collapsed at first, so this call changes nothing and only the next one is
  // tracked.
  day.setCollapseOffHours(false, 'settings')
  day.setCollapseOffHours(true, 'focus')
  expect(hours()).toEqual([0, 24])
  expect(events).toEqual([
    ['cal_workhours_changed', { start_hour: 0, end_hour: 24 }],
    ['cal_offhours_collapse_toggled', { collapsed: true, source: 'focus', work_start: 0, work_end: 24 }],
  ])
  expect(openSettings()).toMatchObject({ workHours: { start: 0, end: 24 }, collapseOffHours: true })
})
