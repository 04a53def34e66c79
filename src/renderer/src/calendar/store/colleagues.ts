// Colleagues' calendars that are shown over the user's own. The device keeps the list. Previewed colleagues are not
// saved, and disappear when the user leaves the calendar.

import { promiseTimeout } from '@vueuse/core'
import { callMain } from '#renderer/core/bridge.ts'
import { isValidHexColor } from '#shared/calendar/constants.ts'
import { foldAddress } from '#shared/mail/addresses.ts'
import { isRecord, listOf, textOf } from '#shared/outside-values.ts'
import { Semaphore } from '#shared/semaphore.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { readStoredValue, STORED_NAMES, storeValue } from '../stored-values.ts'
import type { CalendarContext } from './context.ts'
import { failureCodeOf } from './failure-code.ts'
import { nextOverlayColour, overlayColourAt, recolourOverlay } from './overlay-colours.ts'
import type { ColleagueOverlay, EventLoad } from './state.ts'
import type { visibleWindow } from './visible-window.ts'

export type NewColleague = Readonly<{
  preview?: boolean
  name?: string | null
  /** Colours already in use, such as those of the user's own calendars. */
  avoidColors?: readonly string[]
}>

export type PreviewOutcome = 'previewed' | 'already_previewed' | 'already_saved'

/** Hundreds of colleagues read at once would make the user's own events wait on the server. */
const MAX_READS_AT_ONCE = 6
/** Answers are shown in batches: each update redraws the rows of all colleagues and the grid. */
const SHOW_TOGETHER_MS = 50

export const colleagues = ({ user, state, actions }: CalendarContext<typeof visibleWindow>) => {
  state.colleagueOverlays = readColleagues()

  const find = (address: string): ColleagueOverlay | undefined => {
    const wanted = foldAddress(address)
    return state.colleagueOverlays.find(({ email }) => email === wanted)
  }

  const change = (changed: ColleagueOverlay): ColleagueOverlay => {
    state.colleagueOverlays = state.colleagueOverlays.map(overlay =>
      overlay.email === changed.email ? changed : overlay,
    )
    return changed
  }

  const persist = (): void =>
    storeValue(
      STORED_NAMES.colleagues,
      state.colleagueOverlays
        .filter(({ preview }) => !preview)
        .map(({ email, visible, color, name }) => ({ email, visible, color, ...(name && { name }) })),
    )

  let isStoring = false
  /** Saves once for all colleagues who are added together. */
  const persistAdded = (): void => {
    if (isStoring) return
    isStoring = true
    void Promise.resolve().then(() => {
      isStoring = false
      persist()
    })
  }

  const reads = new Semaphore(MAX_READS_AT_ONCE)
  let nextShowing: Promise<void> | null = null
  const waitForNextShowing = (): Promise<void> => {
    nextShowing ??= promiseTimeout(SHOW_TOGETHER_MS).then(() => {
      nextShowing = null
    })
    return nextShowing
  }

  /** Reads a colleague's events for the visible dates. When a quiet read fails, the old events stay. */
  const fetchColleagueEvents = async (address: string, { quiet = false }: EventLoad = {}): Promise<void> => {
    const asked = find(address)
    if (!asked || (quiet && asked.isLoading)) return
    const { email } = asked
    const isNewest = user.fenceLatest(`colleague ${email}`)
    const { start, end } = actions.visibleWindow()
    if (!quiet) change({ ...asked, isLoading: true })
    await reads.acquire()
    if (!isNewest()) return reads.release()
    const answer = await callMain(main => main.calendar?.colleagueEvents({ email, start, end }))
    reads.release()
    await waitForNextShowing()
    // Meanwhile the colleague may have another colour, or have been removed.
    const overlay = find(email)
    if (!isNewest() || !overlay) return
    const loaded = { ...overlay, isLoading: false }
    if (answer.success) {
      const { events, viewType } = answer.data
      const shown = mapColleagueOverlayEvents(events, overlay.color, viewType !== 'free_busy')
      change({ ...loaded, events: shown, viewType, errorCode: null })
    } else if (!quiet) {
      const errorCode = failureCodeOf(answer.error, 'colleague_fetch_failed')
      change({ ...loaded, events: [], viewType: null, errorCode })
    }
  }

  const nameIfMissing = (overlay: ColleagueOverlay, name: string | null): ColleagueOverlay =>
    name && !overlay.name ? change({ ...overlay, name }) : overlay

  /** Adds a colleague, or shows one already listed. Returns undefined when the text is no address. */
  const addColleague = (
    address: string,
    { preview = false, name, avoidColors = [] }: NewColleague = {},
  ): ColleagueOverlay | undefined => {
    const email = foldAddress(address)
    if (!email.includes('@')) return undefined
    const givenName = name?.trim() || null
    const known = find(email)
    if (known) {
      const named = nameIfMissing(known, givenName)
      if (preview) return named
      if (named === known && known.visible && !known.preview) return known
      change({ ...named, visible: true, preview: false })
      persistAdded()
      if (!known.visible) void fetchColleagueEvents(email)
      return find(email)
    }
    const added: ColleagueOverlay = {
      ...EMPTY,
      email,
      visible: true,
      color: nextOverlayColour(state.colleagueOverlays, avoidColors),
      preview,
      name: givenName,
    }
    state.colleagueOverlays = [...state.colleagueOverlays, added]
    if (!preview) persistAdded()
    void fetchColleagueEvents(email)
    return find(email)
  }

  const remove = (isMatch: (overlay: ColleagueOverlay) => boolean): void => {
    state.colleagueOverlays = state.colleagueOverlays.filter(overlay => !isMatch(overlay))
  }

  return {
    fetchColleagueEvents,
    addColleague,

    /** Adds the saved colleagues who are not listed yet. */
    readSavedColleagues(): void {
      const saved = readColleagues().filter(({ email }) => !find(email))
      if (saved.length > 0) state.colleagueOverlays = [...saved, ...state.colleagueOverlays]
    },

    previewColleague(
      address: string,
      avoidColors: readonly string[] = [],
      name: string | null = null,
    ): PreviewOutcome | undefined {
      const known = find(address)
      const isSaved = known?.preview === false
      if (!addColleague(address, { preview: !isSaved, name, avoidColors })) return undefined
      if (isSaved) return 'already_saved'
      return known ? 'already_previewed' : 'previewed'
    },

    keepColleague(address: string): void {
      const overlay = find(address)
      if (!overlay?.preview) return
      remove(other => other === overlay)
      state.colleagueOverlays = [...state.colleagueOverlays, { ...overlay, preview: false }]
      persist()
    },

    discardColleaguePreviews(): void {
      if (state.colleagueOverlays.some(({ preview }) => preview)) remove(({ preview }) => preview)
    },

    removeColleague(address: string): void {
      remove(({ email }) => email === foldAddress(address))
      persist()
    },

    /** Removes a previewed colleague, but not one whom the user has decided to keep. */
    removeColleaguePreview(address: string): void {
      remove(({ email, preview }) => preview && email === foldAddress(address))
    },

    /** Shows or hides a colleague. A hidden one keeps the events of the last answer. */
    toggleColleague(address: string): void {
      const overlay = find(address)
      if (!overlay) return
      change({ ...overlay, visible: !overlay.visible })
      persist()
      if (!overlay.visible) void fetchColleagueEvents(address)
    },

    setColleagueColor(address: string, color: string): void {
      const overlay = find(address)
      const recoloured = overlay && recolourOverlay(overlay, color)
      if (!recoloured || recoloured === overlay) return
      change(recoloured)
      persist()
    },
  }
}

const EMPTY = { viewType: null, events: [], isLoading: false, errorCode: null } as const

/**
 * Gives a colleague's events the colour of the colleague. Somebody who shares only free/busy times has no event
 * colours of their own.
 */
export const mapColleagueOverlayEvents = (
  events: readonly CalendarEvent[],
  color: string,
  showsOwnerColours = true,
): readonly CalendarEvent[] =>
  events.map(({ providerEventColor, ...event }) => ({
    ...event,
    color,
    ...(showsOwnerColours && providerEventColor && { providerEventColor }),
  }))

const readColleagues = (): readonly ColleagueOverlay[] => {
  const stored = readStoredValue(STORED_NAMES.colleagues)
  return listOf(stored as readonly unknown[])
    .filter(isRecord)
    .filter(({ email }) => textOf(email) !== '')
    .map(({ email, visible, color, name }, index) => ({
      ...EMPTY,
      email: foldAddress(textOf(email)),
      visible: visible !== false,
      color: isValidHexColor(textOf(color)) ? textOf(color) : overlayColourAt(index),
      preview: false,
      name: textOf(name).trim() || null,
    }))
}
