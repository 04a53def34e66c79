/*
 * Checks which action and which texts the row of an account shows, using plain functions without a
 * page or a backend. Each case starts from an example account and changes only the fields that
 * matter to it.
 */
import { expect, test } from 'vitest'
import { avatarInitials } from '#renderer/core/avatar-initials.ts'
import type { Account } from '#shared/types/account.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import {
  authorizeButtonLabel,
  showIncrementalAuthAction,
  showReconnectAction,
} from './account-permissions.ts'
import {
  accountAvatarColor,
  accountSubParts,
  connectedAccountInitials,
  connectedAccountLabel,
} from './account-row-texts.ts'

const account = (platform: 'gmail' | 'outlook' | 'imap', fields: Partial<Account> = {}): Account => ({
  ...exampleAccount(platform, []),
  ...fields,
})

test('a row offers to sign in again, or else to grant missing permissions', () => {
  const lacksAll = { hasCalendarScope: false, hasContactsScope: false }
  // The unchanged example lacks nothing, so its row offers nothing. The last two rows lack
  // permissions as well, but signing in again goes first.
  const cases = [
    [account('gmail'), undefined],
    [account('gmail', { hasCalendarScope: false }), 'Allow calendar'],
    [account('outlook', { hasContactsScope: false }), 'Allow contacts'],
    [account('outlook', { hasEmailScope: false }), 'Allow mail'],
    [account('outlook', lacksAll), 'Complete permissions'],
    [account('outlook', { ...lacksAll, isShared: true }), undefined],
    [account('imap', lacksAll), undefined],
    [account('imap', { ...lacksAll, isConnected: false }), 'reconnect'],
    [account('gmail', { ...lacksAll, needsReauth: true }), 'reconnect'],
  ] as const
  for (const [shown, action] of cases) {
    const label = showIncrementalAuthAction(shown) ? authorizeButtonLabel(shown) : undefined
    expect(showReconnectAction(shown) ? 'reconnect' : label).toBe(action)
  }
})

test('a row shows the name of the person, and for an IMAP account the address', () => {
  const [gmail, imap] = [account('gmail'), account('imap')]
  expect([connectedAccountLabel(gmail), connectedAccountInitials(gmail)]).toEqual(['Ada', 'AD'])
  expect([connectedAccountLabel(imap), connectedAccountInitials(imap)]).toEqual(['imap@mail.test', 'IM'])
  expect(accountSubParts(gmail)[0]).toBe('gmail@mail.test')
  // Without a name the address itself becomes the label. It is not repeated below, which leaves
  // only the provider.
  expect(accountSubParts(account('gmail', { name: '' }))).toHaveLength(1)
  // An address with nothing before the @ gives no initials, spaces around a name do not count, and
  // an emoji counts as one character.
  expect([avatarInitials('@mail.test'), avatarInitials('a@b', ' li '), avatarInitials('x', '😀b')]).toEqual([
    '',
    'LI',
    '😀B',
  ])
  // An empty address keeps the hash 0 and gets the first colour. For `ab` it is 97 * 31 + 98 =
  // 3105, and 3105 % 6 = 3 gives the fourth.
  expect(['', 'ab', 'mara.ellison@mailmoor.example'].map(accountAvatarColor)).toEqual([
    '#2563eb',
    '#ef4444',
    '#10b981',
  ])
})
