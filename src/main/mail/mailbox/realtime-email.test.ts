/*
 * Pushes three messages into an empty mailbox, of which only the one whose account can be told may
 * reach the database.
 */
import { expect, test } from 'vitest'
import { openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { applyRealtimeEmail } from './realtime-email.ts'

test('a pushed message is filed only when its account is beyond doubt', async () => {
  const { mailbox, mail, query } = await openMailbox({ messagesPerMailbox: 0 })
  const { accountId, owner } = mail.of('gmail')
  const twin = mailbox.accounts.get(mail.of('outlook').accountId)
  // Two accounts now share one address, so the address alone matches both and only the platform
  // can decide.
  if (twin) mailbox.accounts.set(twin.id, { ...twin, email: owner.address })
  const accountEmail = owner.address.toUpperCase()

  expect(
    await applyRealtimeEmail(mailbox, { id: 'stranger', accountId: 'gmail-nobody@example.org' }),
  ).toBeNull()
  expect(await applyRealtimeEmail(mailbox, { id: 'of either', accountEmail })).toBeNull()
  const place = await applyRealtimeEmail(mailbox, { id: 'of one', accountEmail, platform: 'google' })
  expect(place).toEqual({ accountId, folderId: 'INBOX' })
  // The two refused messages must leave no row behind.
  expect(query('SELECT id FROM emails')).toEqual(['of one'])
})
