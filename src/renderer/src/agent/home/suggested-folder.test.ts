/*
 * Checks how a suggested name leads to one folder, from the strictest way of matching to the
 * loosest, and that an ambiguous name leads to none.
 */
import { expect, test } from 'vitest'
import type { Folder } from '#shared/types/account.ts'
import { exampleFolder } from '#tests/support/page/example-folders.ts'
import { matchSuggestedFolder } from './suggested-folder.ts'

const folder = (id: string, name: string, children: readonly Folder[] = []): Folder =>
  exampleFolder(id, { name, children })

/**
 * "Invoices" exists at the top and below "Taxes", "2026" below both, and "Trips" in two letter
 * cases. The same name can therefore match several folders, and the order of the ways decides.
 */
const FOLDERS = [
  exampleFolder('deleted', { name: 'Gelöschte Elemente', wellKnownName: 'deleteditems' }),
  folder('invoices', 'Invoices', [folder('invoices-2026', '2026')]),
  folder('taxes', 'Taxes', [folder('taxes-2026', '2026'), folder('taxes-invoices', 'Invoices')]),
  folder('upper', 'Trips'),
  folder('lower', 'trips'),
  folder('clients', 'Clients', [folder('harbour', 'Harbour')]),
]

test.for([
  [' invoices ', 'invoices', 'the one at the top, in any letter case'],
  ['Taxes/2026', 'taxes-2026', 'a path'],
  ['harbour', 'harbour', 'a nested one with that name alone'],
  ['Trash', 'deleted', 'the role of a folder with another name'],
  ['trips', 'lower', 'the exact letter case before another'],
  ['TRIPS', undefined, 'two that differ in letter case only'],
  ['2026', undefined, 'two of that name'],
  ['Voices', undefined, 'the end of a name'],
  ['  ', undefined, 'nothing'],
] as const)('the suggestion "%s" leads to %s: %s', ([suggested, id]) => {
  // `?.id` turns the null of a missing match into the undefined of the table.
  expect(matchSuggestedFolder(suggested, FOLDERS)?.id).toBe(id)
})
