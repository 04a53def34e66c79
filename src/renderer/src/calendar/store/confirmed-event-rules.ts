// Whether a provider's list already shows a change that the provider has confirmed, and how the event appears until
// then.

import { sameEmail } from '#shared/mail/addresses.ts'
import type { CalendarEvent, OutlookCategory } from '#shared/types/calendar-event.ts'

type Palettes = Readonly<Record<string, readonly OutlookCategory[]>>

const COMPARED_FIELDS = [
  'title',
  'description',
  'descriptionHtml',
  'descriptionContentType',
  'descriptionFormat',
  'location',
  'startTime',
  'endTime',
  'allDay',
  'status',
  'attendees',
  'meetingInfo',
  'providerEventColor',
  'providerEventColorId',
  'recurring',
  'recurringEventId',
  'recurrenceRule',
  'myResponseStatus',
  'reminder',
] as const satisfies readonly (keyof CalendarEvent)[]

export const showsConfirmedEvent = (row: CalendarEvent, confirmed: CalendarEvent): boolean => {
  if (confirmed.etag) return row.etag === confirmed.etag
  const isColourOpen = lacksColourValue(confirmed)
  return COMPARED_FIELDS.every(field => {
    if (field === 'reminder' && !confirmed.reminder) return true
    if (field === 'providerEventColor' && isColourOpen) return true
    if (field === 'providerEventColorId' && isColourOpen) return hasColourOf(row, confirmed)
    return JSON.stringify(row[field] ?? null) === JSON.stringify(confirmed[field] ?? null)
  })
}

export const mergeConfirmedEvent = (
  row: CalendarEvent,
  confirmed: CalendarEvent,
  palettes: Palettes,
): CalendarEvent => ({
  ...confirmed,
  // Providers leave these fields out of some answers.
  timeZone: confirmed.timeZone ?? row.timeZone,
  ...(!confirmed.reminder && { reminder: row.reminder, reminderSource: row.reminderSource }),
  ...(lacksColourValue(confirmed) && findColour(row, confirmed, palettes)),
})

/** An Outlook event can give the name of its colour category without the colour itself. */
const lacksColourValue = ({ providerEventColor, providerEventColorId }: CalendarEvent): boolean =>
  Boolean(providerEventColorId) && !providerEventColor

const findColour = (
  row: CalendarEvent,
  confirmed: CalendarEvent,
  palettes: Palettes,
): Pick<CalendarEvent, 'providerEventColor' | 'providerEventColorId'> | undefined => {
  const category = findCategory(confirmed, palettes)
  if (category) return { providerEventColorId: category.name, providerEventColor: category.hex }
  const { providerEventColor, providerEventColorId } = row
  return providerEventColor && hasColourOf(row, confirmed)
    ? { providerEventColorId, providerEventColor }
    : undefined
}

const findCategory = (confirmed: CalendarEvent, palettes: Palettes): OutlookCategory | undefined => {
  if (confirmed.source !== 'outlook') return undefined
  const [, palette = []] =
    Object.entries(palettes).find(([address]) => sameEmail(address, confirmed.accountEmail)) ?? []
  for (const name of colourNamesOf(confirmed)) {
    const category = palette.find(entry => entry.hex && entry.name.toLowerCase() === name)
    if (category) return category
  }
  return undefined
}

/** Names of the event's colours. The first one that has a colour applies. */
const colourNamesOf = ({
  providerEventCategories: categories = [],
  providerEventColorId = '',
}: CalendarEvent): readonly string[] =>
  lowerCased(categories.length > 0 ? categories : [providerEventColorId])

/**
 * Whether the row already shows the colour of the confirmed event. The categories before it in the confirmed event
 * must then be among those that the row knows to be without a colour.
 */
const hasColourOf = (row: CalendarEvent, confirmed: CalendarEvent): boolean => {
  const colour = row.providerEventColorId?.toLowerCase()
  if (!colour) return false
  const names = colourNamesOf(confirmed)
  const categories = lowerCased(row.providerEventCategories ?? [])
  const colourless = categories.slice(0, Math.max(0, categories.indexOf(colour)))
  return (
    names.includes(colour) && names.slice(0, names.indexOf(colour)).every(name => colourless.includes(name))
  )
}

const lowerCased = (names: readonly string[]): readonly string[] =>
  names.filter(Boolean).map(name => name.toLowerCase())
