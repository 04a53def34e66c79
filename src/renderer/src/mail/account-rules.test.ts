/*
 * Checks the rules about one account and the counting of snoozed mail, mostly through tables that
 * end in the expected results. `account` lays a few fields over a healthy account, so a row names
 * only what differs from it.
 */
import { expect, test } from 'vitest'
import { supportsFolderCreation } from '#shared/mail/account-ids.ts'
import type { Account, Folder } from '#shared/types/account.ts'
import {
  accountNeedsAttention,
  accountNeedsAuth,
  accountOwnsFolderId,
  accountRowSubEmail,
  buildIncrementalOauthScopes,
  inboxUnreadForAccount,
  mailProviderForAccount,
  matchAccountForReconnect,
  missingMailScopes,
} from './account-rules.ts'
import { mergeSnoozedCounts, selectSnoozedProbeTargets } from './snoozed-counts.ts'

/**
 * Has no `hasEmailScope`: for mail only an explicit false counts as missing, while calendar and
 * contacts are missing unless they are true.
 */
const HEALTHY = {
  id: 'a',
  platform: 'gmail',
  needsReauth: false,
  suspended: false,
  isConnected: true,
  hasCalendarScope: true,
  hasContactsScope: true,
}
const account = (fields: Partial<Account>) => ({ ...HEALTHY, ...fields }) as Account

test.each([
  [{}, false, false],
  [{ needsReauth: true }, true, false],
  [{ suspended: true }, true, false],
  [{ isConnected: false }, true, false],
  [{ hasEmailScope: false }, false, true],
  [{ hasContactsScope: false }, false, true],
  [{ hasCalendarScope: false, isShared: true }, false, false],
])('%j needs attention: %s, a permission: %s', (fields, ...needs) => {
  expect([accountNeedsAttention(account(fields)), accountNeedsAuth(account(fields))]).toEqual(needs)
})

// Mail is asked for even where it is not missing. A shared mailbox never lacks a permission, so
// its row is left with mail alone.
test.each([
  ['google', { hasCalendarScope: false, hasContactsScope: false }, 'gmail,calendar,contacts_readonly'],
  ['outlook', { hasEmailScope: false, hasContactsScope: false }, 'email,contacts'],
  ['outlook', { hasCalendarScope: false, isShared: true }, 'email'],
])('%s is asked for mail and for what %j lacks: %s', (platform, fields, scopes) => {
  expect(buildIncrementalOauthScopes(platform, missingMailScopes(account(fields)))).toBe(scopes)
})

// `google` finds nothing, because a link must say `gmail`, `outlook` or `imap`; other names are
// understood only on the account itself.
test.each([
  [' GMail ', 'ANN@mail.test ', 'gmail'],
  ['imap', 'ann@mail.test', 'imap'],
  ['outlook', 'ann@mail.test', undefined],
  ['google', 'ann@mail.test', undefined],
  ['gmail', ' ', undefined],
])('a reconnect link for "%s" and "%s" finds the account %s', (platform, email, found) => {
  const accounts = ['imap', 'gmail'].map(id => account({ id, platform: id, email: 'Ann@mail.test' }))
  // A link with a blank address must not find this account, whose address is empty too.
  accounts.push(account({ id: 'nameless', platform: 'gmail', email: '' }))
  expect(matchAccountForReconnect(accounts, email, platform)?.id).toBe(found)
})

test.each([
  ['Google', 'google', false],
  ['microsoft', 'outlook', true],
  ['imap', null, true],
  ['teams', null, false],
])('%s signs in with %s, and can create folders: %s', (platform, ...rules) => {
  expect([mailProviderForAccount({ platform }), supportsFolderCreation({ platform })]).toEqual(rules)
})

test('an account knows its folders at any depth and its unread mail, and shows its address only once', () => {
  const inbox = {
    id: 'A1',
    wellKnownName: 'inbox',
    unreadCount: 4,
    children: [{ id: 'Bills' }],
  } as unknown as Folder
  const own = account({ folders: { primary: [inbox] } })
  // `bills` matches the nested `Bills` in any letter case, and `group-7` counts although this
  // account has no such folder.
  expect(['bills', 'group-7', 'Trips'].map(id => accountOwnsFolderId(own, id))).toEqual([true, true, false])
  // A cached 0 is a valid count and hides the 4 of the folder tree, which is read only when the
  // map has no entry.
  expect([new Map([['a', 0]]), new Map()].map(counts => inboxUnreadForAccount(own, counts))).toEqual([0, 4])
  expect(['Ann', 'ANN@mail.test'].map(label => accountRowSubEmail(label, 'ann@mail.test'))).toEqual([
    'ann@mail.test',
    '',
  ])
})

test('snoozed mail is counted once for each hosted account, and a failed count keeps the last one', () => {
  const accounts = [
    ...['known', 'pending', 'new'].map(id => account({ id })),
    account({ id: 'other', platform: 'teams' }),
  ]
  const probe = (scope: Parameters<typeof selectSnoozedProbeTargets>[2]) =>
    selectSnoozedProbeTargets(accounts, new Set(['known']), scope).map(({ id }) => id)
  // Without `accountIds`, accounts already counted or pending are skipped. Naming `known` probes
  // it again, but naming the `teams` account has no effect.
  expect(probe({ pending: new Set(['pending']) })).toEqual(['new'])
  expect(probe({ accountIds: ['known', 'other'] })).toEqual(['known'])

  const previous = new Map(Object.entries({ a: 1, b: 2, gone: 3 }))
  // The null for `a` keeps 1, the 0 for `b` replaces 2, and `gone` is dropped despite its 9,
  // because the set does not contain it.
  const merged = mergeSnoozedCounts(previous, Object.entries({ a: null, b: 0, gone: 9 }), new Set(['a', 'b']))
  expect(Object.fromEntries(merged)).toEqual({ a: 1, b: 0 })
})
