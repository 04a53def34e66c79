/*
 * Checks how accounts become the choices of a sender, and which of them a new message, a reply, a
 * forward or a draft starts with. Three accounts with overlapping addresses are turned into one
 * shared list, `options`, and most tests ask it different questions. Their expected values depend
 * on the order of the accounts and of the aliases in them. The last test covers the photos that
 * belong to the user's own addresses.
 */
import { expect, test } from 'vitest'
import type { Account, SendAsIdentity } from '#shared/types/account.ts'
import {
  accountOwnsDraftFrom,
  ambiguousFromAddresses,
  buildComposeIdentityContext,
  buildFromIdentities,
  fromAddressForSend,
  type IdentityHint,
  partitionFromOptions,
  platformTagForFromOption,
  resolveAddressedAlias,
  resolveDefaultFromOption,
  resolveDeliveredFromOption,
  resolveForwardFromOption,
  resolveInitialFromOption,
  scopeFromOptionsForMode,
} from './from-identities.ts'
import { buildSelfAvatarIndex, selfAvatarFor } from './own-photos.ts'

/**
 * The id doubles as the platform, so an id such as `gmail` also decides the tag. The cast allows
 * the fields that these tests do not need to be left out.
 */
const account = (id: string, email: string, more: Partial<Account> = {}) =>
  ({ id, email, platform: id, name: 'Ann', displayEmail: null, avatar: null, ...more }) as Account
const alias = (address: string, more: Partial<SendAsIdentity> = {}): SendAsIdentity => ({
  address,
  displayName: '',
  source: 'alias',
  verified: true,
  ...more,
})

/**
 * The two spellings of the shop address become one choice, which keeps the first spelling but has
 * a lower-case id. The blank alias gives none, and the unverified one stays with the capability
 * `unknown`.
 */
const GMAIL = account('gmail', 'ann@x.test', {
  sendAs: [
    alias('Shop@x.test'),
    alias('shop@X.test'),
    alias(' '),
    alias('ann@x.test', { source: 'primary' }),
    alias('new@x.test', { verified: false }),
  ],
})
/**
 * The learned refusal of the last group outweighs its stated `supported`, so it ends up as
 * `unsupported`.
 */
const OUTLOOK = account('outlook', 'ann@x.test', {
  sendAs: [
    alias('ann@x.test', { source: 'primary' }),
    alias('desk@work.test', { providerDefault: true }),
    alias('team@work.test', { source: 'group', groupKind: 'unified' }),
    alias('all@work.test', { source: 'group', learnedOutcome: 'denied', sendCapability: 'supported' }),
  ],
})
/**
 * The display address is the one offered. The login address still leads to this account in a hint.
 */
const IMAP = account('imap', 'login@home.test', { displayEmail: 'me@home.test' })
/**
 * The null and the account without an address add nothing: 3 from Gmail, 4 from Outlook and 1 from
 * IMAP make 8.
 */
const options = buildFromIdentities([GMAIL, null, OUTLOOK, IMAP, account('empty', '')])

test('each address of each account is one choice, tagged where two providers have it', () => {
  const ambiguous = ambiguousFromAddresses(options)
  const shown = partitionFromOptions(options).flatMap(({ key, options }) =>
    options.map(option => [
      key,
      option.id,
      option.sendCapability,
      platformTagForFromOption(option, ambiguous),
    ]),
  )
  expect(shown).toEqual([
    ['verified', 'gmail::shop@x.test', 'supported', ''],
    ['verified', 'gmail::ann@x.test', 'supported', 'Gmail'],
    ['verified', 'gmail::new@x.test', 'unknown', ''],
    ['verified', 'outlook::ann@x.test', 'supported', 'Outlook'],
    ['verified', 'outlook::desk@work.test', 'supported', ''],
    ['verified', 'outlook::team@work.test', 'supported', ''],
    ['verified', 'imap::me@home.test', 'supported', ''],
    ['groups', 'outlook::all@work.test', 'unsupported', ''],
  ])
  // A new message may leave from any account, a reply just from the given one, and a draft without
  // an account has no choice.
  expect(scopeFromOptionsForMode(options, 'new', 'imap')).toHaveLength(8)
  expect(scopeFromOptionsForMode(options, 'reply', 'imap')).toMatchObject([{ email: 'me@home.test' }])
  expect(scopeFromOptionsForMode(options, 'draft', null)).toEqual([])
})

// An account id wins over the e-mail address and is matched without regard to case. If the id is
// unknown, e-mail and platform find the account. An address that the account lacks is ignored, and
// its default is used: for Gmail the primary `ann`, although the shop alias comes first.
test.each<[IdentityHint, string]>([
  [{ accountId: 'OUTLOOK', account_email: 'login@home.test' }, 'outlook::desk@work.test'],
  [{ account_id: 'gmail', from_address: 'SHOP@x.test' }, 'gmail::shop@x.test'],
  [{ account_id: 'gmail', from_address: 'me@home.test' }, 'gmail::ann@x.test'],
  [
    { account_id: 'gone', account_email: 'ann@x.test', platform: 'outlook', from_address: 'ann@x.test' },
    'outlook::ann@x.test',
  ],
  [{ account_email: 'login@home.test', platform: 'gmail' }, 'imap::me@home.test'],
  [{ from_address: 'desk@work.test' }, 'outlook::desk@work.test'],
  [{ from_address: 'nobody@x.test' }, 'gmail::ann@x.test'],
])('the hint %j starts with %s', (hint, id) => expect(resolveInitialFromOption(options, hint)?.id).toBe(id))

test("the user's saved default wins over the provider's, until the server refuses it", () => {
  const defaultOf = (preferredFromAddress: string) =>
    resolveDefaultFromOption(buildFromIdentities([{ ...OUTLOOK, preferredFromAddress }]))?.email
  // Spaces and case in the saved address do not matter.
  expect(defaultOf(' ANN@x.test')).toBe('ann@x.test')
  expect(defaultOf('all@work.test')).toBe('desk@work.test')
})

test('a reply leaves from the alias that was addressed or has written, a forward only from outside its mailbox', () => {
  // For Gmail, `new` is unverified and `team` belongs to Outlook, so the third address wins. For
  // Outlook the group is passed over and the copy to `ann` decides.
  const originTo = ['new@x.test', 'team@work.test', 'Shop <shop@x.test>']
  const delivery = { options, ownerAccountId: 'gmail', originTo, originCc: ['ann@x.test'] }
  expect(resolveAddressedAlias(delivery)).toBe('Shop@x.test')
  expect(resolveAddressedAlias({ ...delivery, ownerAccountId: 'outlook' })).toBe('ann@x.test')
  expect(resolveAddressedAlias({ ...delivery, ownerAccountId: 'imap' })).toBeNull()
  expect(resolveForwardFromOption(delivery)?.email).toBe('Shop@x.test')
  // With the mailbox itself open, the forward falls back to its primary address.
  expect(resolveForwardFromOption({ ...delivery, openAccountId: 'gmail' })?.email).toBe('ann@x.test')
  expect(resolveForwardFromOption({ ...delivery, ownerAccountId: null })).toBeNull()
  // The user wrote this message, so the alias is found in its sender, not among its recipients.
  const own = { options, ownerAccountId: 'gmail', originFrom: 'Shop <shop@x.test>', originTo: ['cy@x.test'] }
  expect(resolveDeliveredFromOption(own)?.email).toBe('Shop@x.test')
})

test('the primary address is named only to overwrite that of a stored draft', () => {
  // Relies on the shop alias standing before the primary address in `GMAIL`.
  const [shop, primary] = options
  const sent = [
    fromAddressForSend(shop, null),
    fromAddressForSend(primary, null),
    fromAddressForSend(primary, 'd1'),
  ]
  expect(sent).toEqual(['Shop@x.test', undefined, 'ann@x.test'])
})

test("own addresses are those of one account, and a draft from another's is told", () => {
  const context = buildComposeIdentityContext({ accounts: [GMAIL, OUTLOOK], selfAccountId: 'outlook' })
  // Outlook's two groups are not among its own addresses, nor is the shop alias of the other
  // account.
  expect(context.selfAddrs).toEqual(['ann@x.test', 'desk@work.test'])
  // A draft without a sender counts as owned.
  const owned = ['', 'Shop <SHOP@x.test>', 'desk@work.test'].map(from => accountOwnsDraftFrom(GMAIL, from))
  expect(owned).toEqual([true, true, false])
  // `IMAP` lists no aliases, and a foreign address does not disown the draft there.
  expect(accountOwnsDraftFrom(IMAP, 'desk@work.test')).toBe(true)
})

test("a mailbox's own photo wins over that of another with the address as an alias", () => {
  const index = buildSelfAvatarIndex([
    account('outlook', 'a@x.test', { avatar: 'a.png', selfAddresses: ['b@x.test', 'alias@x.test'] }),
    account('gmail', 'b@x.test', { avatar: 'b.png' }),
    account('outlook', 'shared@x.test', { avatar: 'shared.png', isShared: true }),
  ])
  const photos = ['B <B@x.test>', 'alias@x.test', 'shared@x.test'].map(from => selfAvatarFor(index, from))
  expect(photos).toEqual(['b.png', 'a.png', null])
})
