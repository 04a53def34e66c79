/*
 * Checks the rows of both time zone pickers: their order, what a search matches and how selected
 * or pinned zones are marked.
 */
import { expect, test } from 'vitest'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { buildAddTimezoneRows, buildTimezonePickerRows } from './picker-rows.ts'
import { cityFromIana, TIMEZONE_CATALOG } from './time-zone-catalog.ts'

/**
 * Offsets depend on the date, so a fixed instant keeps labels and order the same all year.
 */
const WINTER = new Date('2024-01-15T12:00:00Z')

const rowsFor = (query: string, selectedId = '') =>
  buildTimezonePickerRows(query, selectedId, cityFromIana, WINTER)
const idsFor = (query: string, selectedId?: string) => rowsFor(query, selectedId).map(({ id }) => id)

test('without a search, the selected zone comes first, then the catalogue from west to east', () => {
  // An older id for the same zone: it is made canonical first, so the catalogue's Kolkata row is
  // marked and no second one is added.
  const rows = rowsFor('', 'Asia/Calcutta')
  expect(rows[0]).toEqual({
    id: 'Asia/Kolkata',
    label: 'Kolkata',
    offsetLabel: 'UTC+05:30',
    offsetMinutes: 330,
    selected: true,
    abbr: 'IST',
    curated: true,
  })
  // The extra row is UTC, which is added beside the catalogue.
  expect(rows).toHaveLength(TIMEZONE_CATALOG.length + 1)
  const others = rows.slice(1)
  const inOrder = others.toSorted(
    (one, other) => one.offsetMinutes - other.offsetMinutes || one.label.localeCompare(other.label),
  )
  expect(others).toEqual(inOrder)
  expect(idsFor('', 'Asia/Tashkent')[0]).toBe('Asia/Tashkent')
  expect(idsFor('', 'Mars/Olympus')).not.toContain('Mars/Olympus')
})

test('a search covers every zone, and offsets if it names one', () => {
  // The selected zone must match the search too, so Berlin is left out here.
  expect(idsFor('tashk', 'Europe/Berlin')).toEqual(['Asia/Tashkent'])
  expect(idsFor('germany')).toEqual(['Europe/Berlin'])
  // A sign or a digit in the query makes the search look at offsets as well.
  expect(idsFor('+05:00')).toContain('Asia/Tashkent')
  // Zones of the catalogue come before others, even before one further west.
  const inAmerica = rowsFor('america/')
  // If the first three rows are curated and no later one is, the first other row has index 3,
  // which equals the count.
  expect(inAmerica.findIndex(({ curated }) => !curated)).toBe(
    inAmerica.filter(({ curated }) => curated).length,
  )
  expect(idsFor('nowhere')).toEqual([])
})

test('a zone can be found by its city or its id, and pinned zones are marked', () => {
  const search = (query: string) =>
    buildAddTimezoneRows(['Asia/Tokyo'], query, ({ cityKey }) => i18n.global.t(cityKey)).map(
      ({ id, pinned }) => [id, pinned],
    )
  expect(search(' TOK')).toEqual([['Asia/Tokyo', true]])
  // Typed without the accent, the city is found through its id, whose underscores are also
  // searched as blanks.
  expect(search('sao paulo')).toEqual([['America/Sao_Paulo', false]])
  expect(search('são')).toEqual([['America/Sao_Paulo', false]])
  expect(search('nowhere')).toEqual([])
  // A blank query is trimmed to nothing and so filters nothing out.
  expect(search(' ').length).toBeGreaterThan(40)
})
