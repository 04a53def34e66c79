// Public holidays of the countries that the user has chosen. The choice belongs to the device, not to the user.

import { callMain } from '#renderer/core/bridge.ts'
import { isValidHexColor } from '#shared/calendar/constants.ts'
import { isRecord, recordOf, textOf } from '#shared/outside-values.ts'
import type { PublicHoliday } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { readStoredValue, STORED_NAMES, storeValue } from '../stored-values.ts'
import type { CalendarContext } from './context.ts'
import { nextOverlayColour, recolourOverlay } from './overlay-colours.ts'
import type { HolidayOverlay } from './state.ts'
import type { visibleWindow } from './visible-window.ts'

/**
 * Restores the stored countries at once, but without events: these come only with
 * `fetchHolidayEvents`. Overlays are replaced and never altered in place, so an overlay held
 * across a change or an `await` is out of date and has to be looked up again.
 */
export const holidays = ({ user, state, window, actions }: CalendarContext<typeof visibleWindow>) => {
  window.holidayOverlays = readHolidays()

  const find = (code: string): HolidayOverlay | undefined =>
    window.holidayOverlays.find(({ countryCode }) => countryCode === code.toUpperCase())

  // Keeps the order of the list, and does nothing if the country is no longer in it.
  const change = (changed: HolidayOverlay): void => {
    window.holidayOverlays = window.holidayOverlays.map(overlay =>
      overlay.countryCode === changed.countryCode ? changed : overlay,
    )
  }

  // Events and the loading state are left out, since they are fetched anew.
  const persist = (): void =>
    storeValue(STORED_NAMES.holidays, {
      countries: window.holidayOverlays.map(({ countryCode, visible, color }) => {
        return { countryCode, visible, color }
      }),
    })

  const fetchHolidayEvents = async (code: string): Promise<void> => {
    const asked = find(code)
    if (!asked) return
    const { countryCode } = asked
    // The name contains the country, so that loading one country does not overtake the load of
    // another.
    const isNewest = user.fenceLatest(`holidays ${countryCode}`)
    const { start, end } = actions.visibleWindow()
    // A window from 27 December 2027 to 2 January 2028 asks for 2027 and 2028; one within a single
    // year asks for that year once.
    const years = [...new Set([start, end].map(time => new Date(time).getUTCFullYear()))]
    change({ ...asked, isLoading: true })
    const answer = await callMain(main => main.calendar?.publicHolidays({ countryCode, years }))
    // Meanwhile the country may have another colour, or have been removed.
    const overlay = find(countryCode)
    if (!isNewest() || !overlay) return
    // A failure counts as an empty list: loading ends, and the events from an earlier load go.
    const listed = answer.success ? answer.data : { countryCode, holidays: [] }
    const events = listed.holidays.map(holiday => toEvent(holiday, listed.countryCode, overlay.color))
    change({ ...overlay, isLoading: false, events })
  }

  const toggleHolidayCountry = (code: string): void => {
    const overlay = find(code)
    if (!overlay) return
    change({ ...overlay, visible: !overlay.visible })
    persist()
    // `overlay` is still the state before the change, so this loads when the country has just been
    // shown. The dates in view may have moved while it was hidden.
    if (!overlay.visible) void fetchHolidayEvents(code)
  }

  return {
    fetchHolidayEvents,
    toggleHolidayCountry,

    /** Adds a country, or shows one already listed. Returns undefined when the text is no country code. */
    addHolidayCountry(code: string): HolidayOverlay | undefined {
      const countryCode = code.toUpperCase()
      // Only the form is checked, after the change to capitals: "de" passes as "DE", "DEU" does
      // not.
      if (!COUNTRY_CODE.test(countryCode)) return undefined
      const known = find(countryCode)
      if (known?.visible) return known
      if (known) toggleHolidayCountry(countryCode)
      else {
        const color = nextOverlayColour(
          window.holidayOverlays,
          state.colleagueOverlays.map(colleague => colleague.color),
        )
        const added = { countryCode, visible: true, events: [], isLoading: false, color }
        // The country must be in the list before the fetch, which returns at once for a country it
        // cannot find.
        window.holidayOverlays = [...window.holidayOverlays, added]
        persist()
        void fetchHolidayEvents(countryCode)
      }
      // Looked up again because the fetch has already replaced the overlay by one with `isLoading`
      // set.
      return find(countryCode)
    },

    removeHolidayCountry(code: string): void {
      // The list is assigned only after the filter has ended, so `find` sees the old one
      // throughout. An unknown code removes nothing. An answer still under way finds no overlay
      // and is dropped.
      window.holidayOverlays = window.holidayOverlays.filter(overlay => overlay !== find(code))
      persist()
    },

    setHolidayColor(code: string, color: string): void {
      const overlay = find(code)
      const recoloured = overlay && recolourOverlay(overlay, color)
      // Getting the same object back means that nothing has changed, which saves a write.
      if (!recoloured || recoloured === overlay) return
      change(recoloured)
      persist()
    },

    /** Loads the countries to choose from. After a failure, the next call tries again. */
    async loadHolidayCountries(): Promise<void> {
      // An empty list stands for "not loaded yet", so a failure needs no flag of its own.
      if (window.holidayCountries.length > 0) return
      const answer = await callMain(main => main.calendar?.holidayCountries())
      if (answer.success) window.holidayCountries = answer.data
    },
  }
}

const COUNTRY_CODE = /^[A-Z]{2}$/

/** The end equals the start, which keeps the holiday on its one day in every time zone. */
const toEvent = (
  { date, name, localName }: PublicHoliday,
  countryCode: string,
  color: string,
): CalendarEvent => ({
  id: `holiday:${countryCode}:${date}:${name}`,
  source: 'google',
  title: localName || name,
  startTime: `${date}T00:00:00`,
  endTime: `${date}T00:00:00`,
  allDay: true,
  kind: 'personal',
  color,
  readOnly: true,
  isHolidayEvent: true,
  isColleagueEvent: false,
  outOfOffice: null,
  recurring: false,
  recurrenceRule: null,
})

/**
 * Stored values can have any shape, so each field is checked. An entry without a valid code is
 * skipped, and of two with the same code the first wins: "DE", "de", "DE" leaves one overlay, as
 * stored codes are not capitalised here. An unusable colour is replaced with regard to the
 * overlays accepted so far.
 */
const readHolidays = (): readonly HolidayOverlay[] => {
  const overlays: HolidayOverlay[] = []
  for (const { countryCode: code, visible, color: stored } of readCountries()) {
    const [countryCode, color] = [textOf(code), textOf(stored)]
    if (!COUNTRY_CODE.test(countryCode) || overlays.some(known => known.countryCode === countryCode)) continue
    overlays.push({
      countryCode,
      visible: visible === true,
      events: [],
      isLoading: false,
      color: isValidHexColor(color) ? color : nextOverlayColour(overlays),
    })
  }
  return overlays
}

/** Earlier versions stored a single country. */
const readCountries = (): readonly Readonly<Record<string, unknown>>[] => {
  const stored = recordOf(readStoredValue(STORED_NAMES.holidays))
  // Entries that are no records are dropped, because the caller takes them apart by field.
  if (Array.isArray(stored.countries)) return stored.countries.filter(isRecord)
  // The single record kept its visibility as `enabled`. One without a country code is skipped by
  // `readHolidays`.
  return [{ ...stored, visible: stored.enabled }]
}
