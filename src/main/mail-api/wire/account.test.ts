/*
 * Covers the readers of accounts, IMAP entries, IMAP folder trees and mailbox statistics. The
 * inputs mix wire names, cached names and malformed values, and the expectations fix which of them
 * are kept, defaulted or dropped. Most of the comparisons are partial, so fields outside an
 * expectation are not checked.
 */
import { expect, test } from 'vitest'
import { parseAccount, parseFolder } from './account.ts'
import { parseImapAccount } from './imap-account.ts'
import { _imapFolderWellKnown, parseImapFolderTree } from './imap-folder.ts'
import { _parseMailboxStats } from './mailbox-stats.ts'

const IMAP = { id: 'imap-ann@x.example', email: 'ann@x.example', profile: 'custom' }
const server = (port: unknown) => ({ host: ' mail.x.example ', port, tls: 'implicit' })

test('fields that an entry does not mention stay unknown', () => {
  // A number as the address and null as the folders are of no usable type, so they count as not
  // mentioned.
  const account = parseAccount({ account_type: 'outlook', preferred_from_address: 5, folders: null })
  const unknown = [
    'accountType',
    'preferredFromAddress',
    'senderName',
    'hasEmailScope',
    'folders',
    'groups',
    'sendAs',
  ]
  expect(unknown.filter(key => key in (account ?? {}))).toEqual([])
  expect([parseAccount('text'), parseAccount([]), parseFolder(null)]).toEqual([null, null, null])
})

// The rows pin down the less obvious defaults: a missing connection state means connected, an
// unknown identity source becomes "alias", and a null wire setting beats an older cached value.
// `total_count: null` still counts as known because only the presence of the key matters, while
// "User" is not exactly "user" and so becomes "system".
test.for<[object, object]>([
  [{ type: 'outlook' }, { platform: 'outlook', isConnected: true }],
  [
    { has_email_scope: false, is_connected: false },
    { hasEmailScope: false, isConnected: false },
  ],
  [
    { groups: [{ id: '' }, 5], send_as: [{ address: ' ' }] },
    { groups: [], sendAs: [] },
  ],
  [
    { preferred_from_address: '  ', sender_name: null },
    { preferredFromAddress: null, senderName: null },
  ],
  [{ preferred_from_address: null, preferredFromAddress: 'old@x.example' }, { preferredFromAddress: null }],
  [
    { send_as: [{ address: ' a@x ', source: 'new' }] },
    { sendAs: [{ address: 'a@x', source: 'alias', verified: true }] },
  ],
  [
    { folders: { more: [{ total_count: null, type: 'User' }, 7, { totalCount: 7 }] } },
    {
      folders: {
        primary: [],
        more: [
          { totalCountKnown: true, type: 'system' },
          { totalCount: 7, totalCountKnown: false },
        ],
      },
    },
  ],
])('account %j', ([entry, expected]) => {
  expect(parseAccount(entry)).toMatchObject(expected)
})

test('an IMAP entry needs its id, its address and a known profile, and its servers are only used as a pair', () => {
  // Each case spoils one field of an otherwise valid entry.
  for (const wrong of [{ id: 'gmail-ann@x.example' }, { email: '' }, { profile: 'other' }])
    expect(parseImapAccount({ ...IMAP, ...wrong })).toBeNull()
  // Only the IMAP port varies; the SMTP server stays valid, so a bad port on one side must discard
  // both.
  const withPort = (port: unknown) =>
    parseImapAccount({ ...IMAP, custom: { imap: server(port), smtp: server(465) } })
  // The port may arrive as text, the host is trimmed, and a missing username falls back to the
  // email address.
  expect(withPort('993')).toMatchObject({
    imapUsername: IMAP.email,
    imapSmtpCustom: { imap: { host: 'mail.x.example', port: 993 } },
    promoSignatureEnabled: false,
  })
  // These are just below the range, just above it, and not a whole number.
  for (const port of [0, 65_536, 993.5]) expect(withPort(port)).not.toHaveProperty('imapSmtpCustom')
})

test('IMAP folders nest by their paths unless they have a role, and the earlier role wins', () => {
  // "X" itself is not listed, so "X/Y" has to stay at the top level under its full path. The empty
  // id is dropped.
  const entries = ['A/B/C', 'A', 'A/B', 'X/Y', 'INBOX', ''].map(id => ({ id, delimiter: '/' }))
  // An empty parent id does not mean top level: the path still places this folder below "A".
  const unparented = { id: 'A/D', delimiter: '/', parent_folder_id: '' }
  const ownInbox = { id: 'X/Y/Inbox', name: 'Inbox', delimiter: '/' }
  // Has a role, so it must leave the inbox and appear beside it.
  const sent = { id: 'INBOX/Sent', name: 'Sent', delimiter: '/', attributes: ['\\Sent'] }
  expect(
    parseImapFolderTree([...entries, unparented, ownInbox, sent, { id: 'Own', parent_folder_id: 'Own' }]),
  ).toMatchObject({
    primary: [
      { id: 'INBOX', wellKnownName: 'inbox', type: 'system', delimiter: '/' },
      { id: 'INBOX/Sent', wellKnownName: 'sentitems' },
    ],
    more: [
      {
        name: 'A',
        children: [{ name: 'B', parentId: 'A', children: [{ name: 'C', parentId: 'A/B' }] }, { name: 'D' }],
      },
      {
        name: 'X/Y',
        parentId: null,
        type: 'user',
        children: [{ name: 'Inbox', wellKnownName: null, type: 'user' }],
      },
      { name: 'Own', parentId: null },
    ],
  })
  // Sent stands before trash in the table, whatever the order of the attributes or their case.
  expect(_imapFolderWellKnown(['\\Trash', '\\SENT'], 'Both')).toBe('sentitems')
})

test.for<[Record<string, unknown>, object]>([
  [
    { mailbox_state: 'empty', message_count: 0, mail_provider: 'google' },
    { state: 'empty', messageCount: 0, mailProvider: 'google' },
  ],
  [
    { message_count: 2.5, mail_provider: 'Google' },
    { messageCount: null, mailProvider: null },
  ],
  [{ mailbox_state: 'full', message_count: -1 }, { messageCount: null }],
])('statistics %j', ([entry, expected]) => {
  // The strict comparison also rejects keys that are present but undefined, so the last row
  // requires that the missing provider adds no key.
  expect(_parseMailboxStats(entry)).toStrictEqual(expected)
})
