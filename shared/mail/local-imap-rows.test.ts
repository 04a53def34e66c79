/*
 * Runs the check against a stub store holding one draft, whose id is not a server reference.
 */
import { expect, test } from 'vitest'
import type { EmailRow } from '#shared/types/email.ts'
import { shouldPreserveLocalImapRow } from './local-imap-rows.ts'

test('preserves only IMAP mail that no server has', async () => {
  const draft = { id: 'new', accountId: 'imap-a@x', isDraft: true } as EmailRow
  const storage = { getEmail: async (id: string) => (id === draft.id ? draft : null) }
  expect(await shouldPreserveLocalImapRow(storage, 'imap-a@x', 'new')).toBe(true)
  expect(await shouldPreserveLocalImapRow(storage, 'imap-a@x', 'gone')).toBe(false)
  // The account id is checked before storage is read, so even the stored draft does not count.
  expect(await shouldPreserveLocalImapRow(storage, 'gmail-a@x', 'new')).toBe(false)
})
