/*
 * Pins down which folders can receive tidied mail and where the selectable periods begin. The
 * folder cases first reduce a tree to its candidates, then plan with those candidates and the
 * typed names, so both steps have to agree on what counts as the user's own folder. The period
 * cases work with local midnights: one set runs in a fixed time zone to cover a clock change, the
 * other in the zone of the test run.
 */
import { expect, test } from 'vitest'
import type { Folder } from '#shared/types/account.ts'
import { runInZone } from '#tests/support/run-in-zone.ts'
import { allTidyDestinations, normalizeFolderNames, planDestinations } from './destinations.ts'
import { earliestWindowStart } from './scope-window.ts'

/**
 * The name defaults to the id and the type to "user", so an entry below states only what sets it
 * apart.
 */
const folder = (id: string, fields: Partial<Folder> = {}): Folder => ({
  id,
  name: id,
  wellKnownName: null,
  unreadCount: 0,
  totalCount: 0,
  parentId: null,
  type: 'user',
  ...fields,
})

/**
 * Three folders qualify when mail comes from "Reading": Clients, Nordkai and Travel. Every other
 * entry stands for one reason to be left out, such as a system type, a well-known name, a group id
 * or a blank name. Nordkai occurs twice with the same id, and only the first is kept.
 */
const FOLDERS = {
  primary: [
    folder('INBOX', {
      type: 'system',
      delimiter: '/',
      children: [folder('Clients', { children: [folder('Nordkai')] })],
    }),
    folder('CATEGORY_PROMOTIONS', { type: 'system' }),
    folder('STARRED'),
    folder('bin', { name: 'Trash', wellKnownName: 'deleteditems' }),
  ],
  more: [
    folder('[Gmail]', { children: [folder('[Gmail]/Chats')] }),
    folder('[Gmail]/Important', { name: 'Important' }),
    folder('group-team'),
    folder('Label_1', { name: ' ' }),
    folder('Nordkai'),
    folder('Reading'),
    folder('Travel'),
  ],
}

test('mail can be filed into each of the user’s own folders except the one that it is in', () => {
  expect(allTidyDestinations(FOLDERS, 'Reading').map(({ id }) => id)).toEqual([
    'Clients',
    'Nordkai',
    'Travel',
  ])
})

// Columns: typed name, platform, id of the first destination, rejected names. "READING" is refused
// because it matches the source folder, which exists but is no candidate. "[gmail]/important"
// matches by id, since that folder's name is just "Important". "Tax/2026" contains the inbox's
// delimiter.
test.each([
  ['Receipts', 'imap', 'tidy-new:0', []],
  [' travel ', 'imap', 'Travel', []],
  ['   ', 'imap', 'Clients', []],
  ['READING', 'imap', 'Clients', ['READING']],
  ['Trash', 'imap', 'Clients', ['Trash']],
  ['[Gmail]', 'imap', 'Clients', ['[Gmail]']],
  ['[gmail]/important', 'imap', 'Clients', ['[gmail]/important']],
  ['Tax/2026', 'imap', 'Clients', ['Tax/2026']],
  ['Sent', 'outlook', 'Clients', ['Sent']],
  // Only an IMAP server may know its trash by such a name.
  ['Papierkorb', 'imap', 'Clients', ['Papierkorb']],
  ['Papierkorb', 'outlook', 'tidy-new:0', []],
])('for the folder "%s" on %s, the first suggestion is %s', (name, platform, firstId, rejected) => {
  const candidates = allTidyDestinations(FOLDERS, 'Reading')
  const names = normalizeFolderNames([name])
  const { destinations, rejectedNames } = planDestinations({ folders: FOLDERS, platform }, candidates, names)
  expect([destinations[0]?.id, rejectedNames]).toEqual([firstId, rejected])
  // A new folder joins the three candidates and makes four. A typed name that matches a candidate
  // only moves it to the front, so there are still three.
  expect(destinations).toHaveLength(firstId === 'tidy-new:0' ? 4 : 3)
})

test.each([
  ['outlook', ['Clients/2026', 'Clients/Berlin/2026', '2026']],
  ['imap', ['c26', 'b26', '2026']],
])('folders with the same name are distinguished by their paths on %s', (platform, names) => {
  const berlin = folder('Berlin', { children: [folder('b26', { name: '2026' })] })
  const clients = folder('Clients', { children: [folder('c26', { name: '2026' }), berlin] })
  const folders = { primary: [clients], more: [folder('2026')] }
  const candidates = allTidyDestinations(folders, 'INBOX')
  const { destinations } = planDestinations({ folders, platform }, candidates, [])
  expect(destinations.map(({ name }) => name)).toEqual(['Clients', names[0], 'Berlin', names[1], names[2]])
})

test('new folder names are shortened, listed once, and limited to five', () => {
  // Cutting between the blank and the "y" would leave a blank at the end, so the expected name has
  // just the 63 letters.
  const long = `${'x'.repeat(63)} y`
  expect(normalizeFolderNames([long, 'Tax', 7, ' tax', 'a', 'b', 'c', 'd'])).toEqual([
    'x'.repeat(63),
    'Tax',
    'a',
    'b',
    'c',
  ])
})

test.each([
  ['2026-03-30T10:00', ['2026-03-30T00:00', '2026-03-30T00:00', '2026-03-01T00:00', '2026-01-01T00:00']],
  ['2026-03-29T23:00', ['2026-03-29T00:00', '2026-03-23T00:00', '2026-03-01T00:00', '2026-01-01T00:00']],
  ['2026-01-01T00:00', ['2026-01-01T00:00', '2025-12-29T00:00', '2026-01-01T00:00', '2026-01-01T00:00']],
])('at %s in Berlin, where the clocks change on March 29, the periods begin at midnight', (now, starts) => {
  const module = new URL('./scope-window.ts', import.meta.url)
  const expression = `["today", "week", "month", "year"].map(scope => rules.tidyWindowStart(scope, Date.parse("${now}")))`
  // The expected times have no offset, so they too must be parsed inside the zone.
  const expected = `${JSON.stringify(starts)}.map(start => Date.parse(start))`
  expect(runInZone('Europe/Berlin', module, expression)).toEqual(runInZone('Europe/Berlin', module, expected))
})

// January 1, 2027 is a Friday, so its week began four days earlier, on December 28, before the
// year did.
test.each([
  [new Date(2027, 0, 1, 9), new Date(2026, 11, 28)],
  [new Date(2027, 5, 15), new Date(2027, 0, 1)],
])('the counts of %s reach back to where the longest scope begins', (now, start) => {
  expect(earliestWindowStart(now.getTime())).toBe(start.getTime())
})
