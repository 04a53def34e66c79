/*
 * Checks what an account gets back from the registry when a new list leaves something out. Wire
 * rows pass through the real parser, and the result is compared with `previous`, the one account
 * that `carry` puts in the registry. The folder tests go through `carry`, while the settings tests
 * hand both accounts straight to `carryForwardSettings`.
 */
import { expect, test } from 'vitest'
import { getLogger } from '#main/foundation/logger.ts'
import { parseAccount } from '#main/mail-api/wire/account.ts'
import type { Account } from '#shared/types/account.ts'
import { _carryForwardFolders, carryForwardSettings } from './carry-forward.ts'

/**
 * `fields` are laid over the parsed account, so a case can set a state such as `suspended` without
 * its wire form.
 */
const accountOf = (wire: object, fields: Partial<Account> = {}): Account => {
  const account = parseAccount({ id: 'outlook-ann@example.org', ...wire })
  if (!account) throw new Error('No account')
  return { ...account, ...fields }
}
const treeOf = (inbox: string | null, nested: string | null) => ({
  primary: [
    { id: 'A', well_known_name: inbox, children: [{ id: 'B', well_known_name: nested }, { id: 'C' }] },
  ],
})
/**
 * Lists that are present but empty. A row of `{}` has no lists at all, and the two are treated
 * differently.
 */
const EMPTY = { folders: {}, groups: [] }
const previous = accountOf({ folders: treeOf('inbox', 'archive'), groups: [{ id: 'team' }] })
const carry = (account: Account) =>
  _carryForwardFolders(getLogger('main'), new Map([[previous.id, previous]]), [account])[0]

// Only the top level of `primary` is counted, so 1 means that folder A is there.
// `foldersUnavailable` outranks `needsReauth`, which is why that row keeps its folders. A healthy
// row without a group list stays without one, since only an empty list counts as lost there.
test.each<[string, Account, folders: number, groups: number | undefined]>([
  ['empty lists without a reason', accountOf(EMPTY), 1, 1],
  ['empty lists of an account that needs a sign-in', accountOf(EMPTY, { needsReauth: true }), 0, 0],
  ['empty lists of a suspended account', accountOf(EMPTY, { suspended: true }), 0, 0],
  ['unavailable folders', accountOf(EMPTY, { needsReauth: true, foldersUnavailable: true }), 1, 1],
  ['a degraded row without lists', accountOf({}, { providerDegraded: true }), 1, 1],
  ['a healthy row without lists', accountOf({}), 1, undefined],
  ['no groups beside folders', accountOf({ folders: treeOf(null, null), groups: [] }), 1, 0],
  [
    'the same while degraded',
    accountOf({ folders: treeOf(null, null), groups: [] }, { providerDegraded: true }),
    1,
    1,
  ],
])('%s', (_, account, folders, groups) => {
  const carried = carry(account)
  expect([carried?.folders?.primary?.length, carried?.groups?.length]).toEqual([folders, groups])
})

test('a dropped well-known name comes back at every level, and a new one holds', () => {
  expect(carry(accountOf({ folders: treeOf(null, null) }))?.folders).toEqual(previous.folders)
  // B has a name of its own here, so the known `archive` is not put over it.
  const renamed = accountOf({ folders: treeOf('inbox', 'junkemail') })
  expect(carry(renamed)?.folders).toEqual(renamed.folders)
})

test('a folder does not get back a role that another one has taken over', () => {
  // A now holds `archive`, so B, which had it before, must stay without a name.
  const moved = accountOf({ folders: treeOf('archive', null) })
  expect(carry(moved)?.folders).toEqual(moved.folders)
})

test('a setting that is left out stays, one that was cleared does not', () => {
  // False is a known value too: only undefined counts as left out, so the signature setting has to
  // survive.
  const known = accountOf(
    {},
    { senderName: 'Ann', preferredFromAddress: 'a@example.org', promoSignatureEnabled: false },
  )
  expect(carryForwardSettings(known, accountOf({ sender_name: null }))).toMatchObject({
    senderName: null,
    preferredFromAddress: 'a@example.org',
    promoSignatureEnabled: false,
  })
})

test('the sender addresses stay while the provider cannot tell them, and go when it says so', () => {
  const known = accountOf({ send_as: [{ address: 'shop@example.org', source: 'alias' }] })
  const degraded = accountOf({}, { providerDegraded: true })
  expect(carryForwardSettings(known, degraded).sendAs).toEqual(known.sendAs)
  // An empty list is an answer, unlike a missing one, and so replaces the known addresses.
  expect(carryForwardSettings(known, accountOf({ send_as: [] })).sendAs).toEqual([])
})
