/*
 * Checks how a device catches up with the notification state: it names the last version it has
 * seen and gets only what is newer. New IMAP accounts count as news too.
 */
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { Users } from '../users.ts'
import { imapAccounts } from './imap/imap-accounts.ts'
import { notificationState } from './notification-state.ts'

const SERVER = { host: 'mail.example', port: 993, tls: 'implicit' } as const
const LOGIN = { address: 'ann@mail.example', username: 'ann', imap: SERVER, smtp: SERVER, password: 'secret' }

test('listening devices are told when a new IMAP mailbox is connected, whose mail is not classified', () => {
  const users = new Users({ sample: { messagesPerMailbox: 0 } })
  afterUse(() => users.close())
  const state = users.sample.of(notificationState)
  const before = state.snapshotAfter('', 'device')
  const { accountId } = users.sample.of(imapAccounts).put(LOGIN)
  // This call itself notices the account and raises the version by one. The earlier version is
  // then known but outdated, so the settings come again without a reset.
  const after = state.snapshotAfter(`${before?.version}`, 'device')
  expect(after).toMatchObject({ reset: false, unavailable_accounts: expect.arrayContaining([accountId]) })
  expect(state.snapshotAfter(`${after?.version}`, 'device')).toBeUndefined()
})
