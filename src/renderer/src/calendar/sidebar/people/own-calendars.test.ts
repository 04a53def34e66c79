/*
 * Checks that the addresses from ownAddresses remove the user's own accounts from the suggestions
 * for colleagues.
 */
import { expect, test } from 'vitest'
import { buildPinnedRows, mergeSuggestions } from '#renderer/compose/recipients/suggestion-rows.ts'
import type { Account } from '#shared/types/account.ts'
import { ownAddresses } from './own-calendars.ts'

test('the user is never suggested as a colleague, even under another of their addresses', () => {
  const mailbox = { id: 'outlook-u1@x.test', email: 'u1@x.test', displayEmail: 'bo@x.test', name: 'Bo Ek' }
  const knownAccounts = [mailbox as Account]
  const rows = buildPinnedRows('bo', [], knownAccounts)
  // Proves that the search does find the account, since the empty result below would otherwise
  // show nothing.
  expect(rows).toHaveLength(1)
  expect(mergeSuggestions(rows, [], ownAddresses({ knownAccounts }))).toEqual([])
})
