// "Split by person": each visible colleague gets their own day columns beside the user's.

import { addressDisplayName } from '#renderer/core/html/mentions.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import { foldAddress } from '#shared/mail/addresses.ts'
import { initialOfName } from '#shared/mail/contact-marks.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { colleagueStatusKey } from '../sidebar/people/colleague-status.ts'
import type { ColleagueOverlay } from '../store/state.ts'
import type { CalendarViewOption } from '../toolbar/view-options.ts'

export type PersonColumn = Readonly<{
  id: string
  /** Empty for the user's own columns. */
  name: string
  email?: string
  color?: string
  readOnly: boolean
  /** Only free/busy times of this person are known. */
  freeBusy: boolean
  /** Key of the message that says why this person's events are missing. */
  failureKey?: string
}>

/** The column id of each colleague's event, by `calendarEventKey`. All other events belong to the user. */
export type PersonIndex = ReadonlyMap<string, string>

const OWN_PERSON_COLUMN_ID = 'own'
const OWN_COLUMN: PersonColumn = { id: OWN_PERSON_COLUMN_ID, name: '', readOnly: false, freeBusy: false }

const normalEmail = ({ email }: ColleagueOverlay): string => foldAddress(email)

const columnIdOf = (overlay: ColleagueOverlay): string => `colleague:${normalEmail(overlay)}`

const isFreeBusy = ({ viewType }: ColleagueOverlay): boolean => viewType === 'free_busy'

const shownWithEmail = (overlays: readonly ColleagueOverlay[]): readonly ColleagueOverlay[] =>
  overlays.filter(overlay => overlay.visible && normalEmail(overlay))

/** A name to show for a colleague. An address does not count as a name, even if it was stored as one. */
export const colleagueDisplayName = (email: string, storedName: string | null): string => {
  const names = [storedName?.trim(), addressDisplayName(email)]
  return names.find(name => name && !name.includes('@')) || email.trim().replace(/(?<=.)@[^@]*$/s, '')
}

/** The user comes first. */
export const personColumns = (overlays: readonly ColleagueOverlay[]): readonly PersonColumn[] => {
  const byId = new Map([[OWN_PERSON_COLUMN_ID, OWN_COLUMN]])
  for (const overlay of shownWithEmail(overlays)) {
    const id = columnIdOf(overlay)
    if (byId.has(id)) continue
    const name = colleagueDisplayName(overlay.email, overlay.name)
    const { color, errorCode } = overlay
    const failureKey = errorCode && colleagueStatusKey(overlay)
    byId.set(id, {
      id,
      name,
      email: normalEmail(overlay),
      color,
      readOnly: true,
      freeBusy: isFreeBusy(overlay),
      ...(failureKey && { failureKey }),
    })
  }
  return [...byId.values()]
}

export const personColumnIndex = (overlays: readonly ColleagueOverlay[]): PersonIndex =>
  new Map(
    shownWithEmail(overlays).flatMap(overlay =>
      overlay.events.map(event => [calendarEventKey(event), columnIdOf(overlay)] as const),
    ),
  )

/** Includes the user. */
export const SPLIT_MAX_PEOPLE = 5

/** "blocked": too many saved people. "crowded": too many only because of previewed ones. */
export type SplitStatus = 'unavailable' | 'blocked' | 'crowded' | 'on' | 'off'

/** Whether days are split by person now. `savedPeople` includes the user. */
export const splitByPersonStatus = (
  isWanted: boolean,
  view: CalendarViewOption,
  savedPeople: number,
  previewPeople = 0,
): SplitStatus => {
  const people = savedPeople + previewPeople
  if (view === 'month' || view === 'agenda' || people <= 1) return 'unavailable'
  if (savedPeople > SPLIT_MAX_PEOPLE) return 'blocked'
  if (people > SPLIT_MAX_PEOPLE) return 'crowded'
  return isWanted ? 'on' : 'off'
}

const idsOf = (columns: readonly PersonColumn[]): ReadonlySet<string> => new Set(columns.map(({ id }) => id))

/** Groups events by column id. Those of a person without a column go to the user's own. */
export const groupSegmentsByPerson = <Segment extends Readonly<{ ev: CalendarEvent }>>(
  segments: readonly Segment[],
  columns: readonly PersonColumn[],
  index: PersonIndex,
): ReadonlyMap<string, readonly Segment[]> => {
  const ids = idsOf(columns)
  return Map.groupBy(segments, ({ ev }) => {
    const id = index.get(calendarEventKey(ev)) ?? ''
    return ids.has(id) ? id : OWN_PERSON_COLUMN_ID
  })
}

type AllDayDays = Readonly<{
  key: string
  eventKey: string
  /** The index among the visible days. */
  startIndex: number
  span: number
}>

/** `column` counts all day columns of the grid, including those of the people before this one. */
export type AllDayPlace = Readonly<{ column: number; span: number; row: number }>

export type AllDayPlaces = Readonly<{ byKey: ReadonlyMap<string, AllDayPlace>; rows: number }>

/** Places all-day events in the columns of their people. Each person's events are stacked separately. */
export const placeAllDayByPerson = (
  segments: readonly AllDayDays[],
  columns: readonly PersonColumn[],
  index: PersonIndex,
  dayCount: number,
): AllDayPlaces => {
  const positionOf = new Map(columns.map(({ id }, position) => [id, position]))
  const ownPosition = positionOf.get(OWN_PERSON_COLUMN_ID) ?? 0
  const byKey = new Map<string, AllDayPlace>()
  const rowsOf = new Map<number, (readonly AllDayDays[])[]>()
  for (const segment of segments) {
    const { key, eventKey, startIndex, span } = segment
    const position = positionOf.get(index.get(eventKey) ?? '') ?? ownPosition
    const rows = rowsOf.get(position) ?? []
    const free = rows.findIndex(row => !row.some(other => overlaps(segment, other)))
    const row = free < 0 ? rows.length : free
    rows[row] = [...(rows[row] ?? []), segment]
    rowsOf.set(position, rows)
    byKey.set(key, { column: position * dayCount + startIndex, span, row })
  }
  return { byKey, rows: Math.max(0, ...[...rowsOf.values()].map(rows => rows.length)) }
}

const overlaps = (one: AllDayDays, other: AllDayDays): boolean =>
  one.startIndex < other.startIndex + other.span && other.startIndex < one.startIndex + one.span

/** Sorts the keys in the order in which the keyboard moves through the bars. Those without a place come last. */
export const allDayKeysInGridOrder = (
  keys: readonly string[],
  places: AllDayPlaces['byKey'],
): readonly string[] => {
  const [placed, others] = [keys.filter(key => places.has(key)), keys.filter(key => !places.has(key))]
  const placeOf = (key: string) => places.get(key) ?? { column: 0, row: 0 }
  const compare = (one: string, other: string): number =>
    placeOf(one).column - placeOf(other).column || placeOf(one).row - placeOf(other).row
  return [...placed.sort(compare), ...others]
}

/** Marks an event as a colleague's. */
export type ColleagueChipLabel = Readonly<{ name: string; initial: string; color: string; freeBusy: boolean }>

/** The label of each colleague's event, by `calendarEventKey`. */
export const colleagueChipLabels = (
  overlays: readonly ColleagueOverlay[],
): ReadonlyMap<string, ColleagueChipLabel> =>
  new Map(
    overlays
      .filter(({ visible, events }) => visible && events.length > 0)
      .flatMap(overlay => {
        const name = colleagueDisplayName(overlay.email, overlay.name)
        const freeBusy = isFreeBusy(overlay)
        const label = { name, initial: initialOfName(name), color: overlay.color, freeBusy }
        return overlay.events.map(event => [calendarEventKey(event), label] as const)
      }),
  )
