/*
 * Pairs answers of the rules for accounts, identities, categories, IMAP profiles and notification
 * modes with the answers expected of them. The rules run while the module loads, so one that
 * throws breaks the import of the whole table instead of a single case. The table is later spread
 * into one object together with those for addresses, folders and ids. A case name therefore has to
 * be unique across all of them, or the later entry silently replaces the earlier one.
 */
import {
  accountDisplayEmail,
  accountEmailFromAccountId,
  canonicalPlatform,
  isImapAccountId,
  providerKindFromAccountId,
} from '#shared/mail/account-ids.ts'
import {
  categoryScopeForAccount,
  categoryScopeForProvider,
  isActiveCategory,
  isUnifiedCategoryKey,
  nativeFallbacksForUnifiedTab,
  rawCategoryForTab,
  unifiedFallbackCategory,
} from '#shared/mail/categories.ts'
import { deriveSelfAddresses, identityDisplayName, selfIdentityAddresses } from '#shared/mail/identities.ts'
import { IMAP_PROFILES, imapProfileLabel, isImapSmtpProfileToken } from '#shared/mail/imap-profiles.ts'
import { isCategoryNotificationMode, isMailNotificationMode } from '#shared/mail/notification-modes.ts'
import type { SendAsIdentity } from '#shared/types/account.ts'
import { UNREAD_DEBT_OP_TYPES } from '#shared/types/op-kinds.ts'
import type { Cases } from './cases.ts'

/**
 * Creates a verified alias without a name of its own. `ownedByPrincipal` is absent unless a case
 * sets it, which matters because the cases cover both answers: with the server's word on
 * ownership, and with nothing but `verified` to go by.
 */
const identity = (address: string, more: Partial<SendAsIdentity> = {}): SendAsIdentity => ({
  address,
  displayName: '',
  source: 'alias',
  verified: true,
  ...more,
})

/**
 * An account without a `senderName`, which single cases add. For the account's own identity the
 * expected order is `senderName`, then the name of the identity, then this `name`. With the
 * platform IMAP the last step yields an empty string instead of "Ann Lee". An alias uses only its
 * own name, even if that is empty.
 */
const named = { name: 'Ann Lee', platform: 'gmail' }
/**
 * The only one of these three identities that counts as the owner's. Its capitals are expected to
 * survive, since the derived list keeps the spelling it was given.
 */
const ownWork = identity('Ann@Work.example', { ownedByPrincipal: 'owned' })
/**
 * Verified like the others, so only `not_owned` can keep it out of the owner's addresses.
 */
const colleague = identity('boss@work.example', { ownedByPrincipal: 'not_owned' })
/**
 * Owned, yet expected to be left out because its source is a group: several people may read it.
 */
const team = identity('team@work.example', { ownedByPrincipal: 'owned', source: 'group' })

export const accountCases: Cases = {
  'the provider of an account id': [
    ['Outlook-a@x', 'gmail-a@x', 'imap-a@x', 'imap', 'pop-a@x', null].map(providerKindFromAccountId),
    ['outlook', 'gmail', 'imap', 'unknown', 'unknown', 'unknown'],
  ],
  'the address in an account id': [
    ['imap-ann-lee@x.example', 'GMAIL-a@x', 'other-a@x', ''].map(accountEmailFromAccountId),
    ['ann-lee@x.example', 'a@x', '', ''],
  ],
  'IMAP accounts': [['imap-a@x', 'gmail-imap-a@x', undefined].map(isImapAccountId), [true, false, false]],
  'platforms under all their names': [
    ['Google', ' gmail', 'microsoft', 'OUTLOOK', 'imap', 'constructor', undefined].map(canonicalPlatform),
    ['gmail', 'gmail', 'outlook', 'outlook', 'imap', null, null],
  ],

  'the address under which people know an account': [
    [{ email: 'a@x', displayEmail: ' shown@x ' }, { email: ' a@x ', displayEmail: '  ' }, null].map(
      accountDisplayEmail,
    ),
    ['shown@x', 'a@x', ''],
  ],

  'the name of an alias, of the account, of the provider': [
    [
      identityDisplayName(identity('a@x', { displayName: ' Alias ' }), false, {
        ...named,
        senderName: 'Ann',
      }),
      identityDisplayName(identity('a@x', { displayName: 'Alias' }), true, { ...named, senderName: ' Ann ' }),
      identityDisplayName(identity('a@x'), false, named),
      identityDisplayName(identity('a@x', { displayName: 'Own' }), true, named),
      identityDisplayName(null, true, named),
      identityDisplayName(null, true, { ...named, platform: 'IMAP' }),
    ],
    ['Alias', 'Ann', '', 'Own', 'Ann Lee', ''],
  ],
  'the server says which addresses are the owner’s': [
    deriveSelfAddresses({
      email: 'storage@x',
      platform: 'gmail',
      selfAddresses: [' Ann@x.example '],
      oauthLoginAliases: ['ANN@x.example', 'login@x.example'],
      sendAs: [ownWork, colleague, team],
    }),
    ['Ann@x.example', 'login@x.example', 'Ann@Work.example'],
  ],
  'without its word only verified addresses of Outlook count': [
    ['outlook', 'gmail'].map(platform =>
      deriveSelfAddresses({
        email: ' ann@x.example ',
        platform,
        sendAs: [identity('a@x.example'), identity('b@x.example', { verified: false })],
      }),
    ),
    [['a@x.example'], ['ann@x.example']],
  ],
  'an empty word of the server is still its word': [
    deriveSelfAddresses({
      email: 'ann@x.example',
      platform: 'outlook',
      selfAddresses: [],
      sendAs: [identity('a@x.example')],
    }),
    ['ann@x.example'],
  ],
  'own addresses for comparison': [
    selfIdentityAddresses({
      email: 'Ann@x.example',
      displayEmail: 'shown@x.example',
      selfAddresses: ['ANN@x.example'],
    }),
    ['ann@x.example', 'shown@x.example'],
  ],

  'unified categories': [
    ['primary', 'forum', 'all', undefined].map(isUnifiedCategoryKey),
    [true, false, false, false],
  ],
  'tabs that can be asked for': [
    ['all', 'other', 'social', 'focused', ''].map(isActiveCategory),
    [true, true, true, false, false],
  ],
  'what a tab is called by the provider': [
    [
      rawCategoryForTab('outlook', 'primary'),
      rawCategoryForTab('gmail', 'primary'),
      rawCategoryForTab('outlook', 'other'),
      rawCategoryForTab('gmail', 'all'),
      rawCategoryForTab('gmail', ''),
    ],
    ['focused', 'primary', 'other', null, null],
  ],
  'the unified category of a message that has none': [
    [
      unifiedFallbackCategory('imap', null),
      unifiedFallbackCategory('outlook', 'other'),
      unifiedFallbackCategory('outlook', 'social'),
      unifiedFallbackCategory('gmail', 'forum'),
      unifiedFallbackCategory('gmail', 'promotion'),
      unifiedFallbackCategory('gmail', undefined),
    ],
    ['primary', 'update', null, 'social', 'promotion', null],
  ],
  'provider categories of a unified tab': [
    [
      nativeFallbacksForUnifiedTab('outlook', 'update'),
      nativeFallbacksForUnifiedTab('outlook', 'social'),
      nativeFallbacksForUnifiedTab('gmail', 'social'),
      nativeFallbacksForUnifiedTab('gmail', 'other'),
    ],
    [['other'], [], ['social', 'forum'], []],
  ],
  'what a tab shows': [
    [
      categoryScopeForProvider('gmail', null),
      categoryScopeForProvider('imap', 'primary', true),
      categoryScopeForProvider('imap', 'social', true),
      categoryScopeForProvider('outlook', 'primary', true),
      categoryScopeForProvider('outlook', 'primary'),
      categoryScopeForAccount('gmail-a@x', 'other', true),
    ],
    [
      { kind: 'all' },
      { kind: 'all' },
      { kind: 'none' },
      { kind: 'unified', unified: 'primary', nativeFallbacks: ['focused'] },
      { kind: 'raw', raw: 'focused' },
      { kind: 'raw', raw: 'other' },
    ],
  ],

  'kinds of IMAP mailboxes': [
    [
      IMAP_PROFILES.length,
      ...['yahoo_jp', 'gmail', 'toString', 5].map(isImapSmtpProfileToken),
      imapProfileLabel('aol'),
    ],
    [12, true, false, false, false, 'AOL Mail'],
  ],
  'modes of notification': [
    [
      ['focused_only', 'some', null].map(isMailNotificationMode),
      ['vedovud_important', 'all'].map(isCategoryNotificationMode),
    ],
    [
      [true, false, false],
      [true, false],
    ],
  ],
  'changes that move unread counts': [
    [
      UNREAD_DEBT_OP_TYPES.size,
      (['move', 'star', 'send', 'mark-folder-read'] as const).map(type => UNREAD_DEBT_OP_TYPES.has(type)),
    ],
    [11, [true, false, false, false]],
  ],
}
