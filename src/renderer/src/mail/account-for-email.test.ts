/*
 * Runs the account search over a table of partial contexts and compares the whole result,
 * including the basis of the decision. Two of the three accounts share an address in different
 * letter case, so for them the address alone cannot decide.
 */
import { expect, it } from 'vitest'
import { resolveAccountForEmailContext } from './account-for-email.ts'

const account = (platform: string, email: string) => ({ id: `${platform}-${email}`, email, platform })
const [gmail, imap, other] = [
  account('gmail', 'ann@a.example'),
  account('imap', 'Ann@a.example'),
  account('outlook', 'bo@a.example'),
]
const resolved = (found: typeof gmail, basis: string) => ({ status: 'resolved', account: found, basis })

it.each([
  [{ cachedAccountId: ' IMAP-ann@a.example', email: other.email }, resolved(imap, 'cache-row')],
  [
    { cachedAccountId: 'removed', email: ' BO@a.example', platform: 'gmail' },
    resolved(other, 'unique-address'),
  ],
  [{ accounts: [other] }, resolved(other, 'single-account')],
  [{ email: gmail.email, platform: 'Google', messageId: 'imap:1' }, resolved(gmail, 'explicit-platform')],
  [{ email: gmail.email, platform: 'outlook', messageId: 'imap:1' }, resolved(imap, 'id-shape')],
  [{ email: gmail.email, messageId: '18c2f0a9b3d4e5f6' }, resolved(gmail, 'id-shape')],
  [{ email: gmail.email }, { status: 'ambiguous', candidates: [gmail, imap] }],
  [{ accounts: [other], email: gmail.email }, { status: 'unknown' }],
  [{ platform: 'outlook' }, { status: 'unknown' }],
  [{ accounts: [] }, { status: 'unknown' }],
])('finds the account for %j', (context, expected) => {
  // The context is spread last, so that a row with its own `accounts` replaces these three.
  expect(resolveAccountForEmailContext({ accounts: [gmail, imap, other], ...context })).toEqual(expected)
})
