// Describes accounts for the list of accounts: state, addresses, folders and counts.

import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { GROUP_FOLDER } from '../sample/folders.ts'
import { SAMPLE_ALIAS, SAMPLE_GROUP, SAMPLE_IMAP_LOGIN } from '../sample/identities.ts'
import type { SampleFolder } from '../sample/records.ts'
import type { UserStore } from '../store/user-store.ts'
import {
  accountOrder,
  accountTroubles,
  allAccounts,
  missingPermissions,
  needsSignIn,
  senderSettings,
} from './accounts.ts'
import { imapAccounts } from './imap/imap-accounts.ts'
import { imapLogins } from './imap/imap-logins.ts'
import { inboxSettings } from './inbox-settings.ts'
import type { MailAccount } from './mail-account.ts'
import { isInFolder, type Mailbox } from './mailbox.ts'
import { mailboxes } from './mailboxes.ts'

/**
 * Each flag adds an optional part to the record. `folders` and `groups` add nothing when there is
 * no usable mailbox, whereas `stats` then still reports the state `unknown`. `groups` has an
 * effect for Outlook only.
 */
export type Wanted = Readonly<{ folders?: boolean; groups?: boolean; stats?: boolean }>

/**
 * Describes one account. While its provider is in trouble, everything that the provider would have to answer
 * is left out.
 */
export const accountRecord = (store: UserStore, account: MailAccount, wanted: Wanted = {}) => {
  const { accountId, provider, address } = account
  const needsReauth = needsSignIn(store, account)
  const { degradedReason } = store.of(accountTroubles).get(accountId) ?? {}
  // Undefined both for a degraded account and for an id that `mailboxes` does not know. The
  // spreads at the end of the record rely on this: without a mailbox there are no counts, folders
  // or groups.
  const mailbox = degradedReason ? undefined : store.of(mailboxes).find(accountId)
  const { promo_signature_enabled: hasPromo, promo_signature_disabled_accounts: withoutPromo } = store
    .of(inboxSettings)
    .get()
  // Both default flags come from this one order. With b (Outlook), a (Gmail), c (Gmail), account b
  // is the global default and the default for Outlook, a is the default for Gmail, and c is
  // neither.
  const ordered = sortAccountsForUser(store)
  return {
    id: accountId,
    email: address,
    platform: provider,
    needs_reauth: needsReauth,
    reauth_reason: needsReauth ? 'auth_failed' : null,
    sender_name: store.of(senderSettings).get(accountId)?.senderName ?? null,
    is_default: ordered.find(other => other.provider === provider)?.accountId === accountId,
    is_global_default: ordered[0]?.accountId === accountId,
    promo_signature_enabled: hasPromo && !withoutPromo.includes(accountId),
    ...(provider === 'imap' ? imapFields(store, account) : grantFields(store, account)),
    ...(degradedReason && { degraded: true, degraded_reason: degradedReason }),
    ...(wanted.stats && statsOf(mailbox)),
    ...(mailbox && contentsOf(mailbox, wanted)),
  }
}

/** Lists the addresses from which the account can send, its own first. */
export const sendAsOf = ({ provider, address }: MailAccount) => [
  { address, display_name: '', source: 'primary', verified: true, owned_by_principal: 'owned' },
  ...(provider === 'gmail'
    ? [
        {
          address: SAMPLE_ALIAS.address,
          display_name: SAMPLE_ALIAS.name,
          source: 'alias',
          verified: true,
          owned_by_principal: 'owned',
        },
      ]
    : []),
]

/**
 * Counts from the messages on every call, so nothing has to be kept in step when mail moves or is
 * read. An empty folder gives two zeros.
 */
export const countsOf = (mailbox: Mailbox, folder: SampleFolder) => {
  const inside = mailbox.messages.filter(message => isInFolder(message, folder))
  return { unread_count: inside.filter(message => message.unread).length, total_count: inside.length }
}

const sortAccountsForUser = (store: UserStore): readonly MailAccount[] => {
  const order = store.of(accountOrder).get()
  // Accounts missing from the order share the rank `order.length`, which is behind every listed
  // one. The sort is stable, so they stay in the order of `allAccounts`: with the order [b] and
  // the accounts a, b, c, the ranks are 1, 0, 1 and the result is b, a, c.
  const rankOf = ({ accountId }: MailAccount) =>
    order.includes(accountId) ? order.indexOf(accountId) : order.length
  return allAccounts(store).toSorted((one, other) => rankOf(one) - rankOf(other))
}

const imapFields = (store: UserStore, { accountId, address }: MailAccount) => {
  // An IMAP account that is in `mailboxes` but not in `imapAccounts` gets the sample login. Server
  // settings go out only for the profile `custom`, and the time of the last validation is looked
  // up by address, not by account id.
  const { profile, username, imap, smtp } = store.of(imapAccounts).find(accountId) ?? SAMPLE_IMAP_LOGIN
  return {
    profile,
    username,
    ...(profile === 'custom' && { custom: { imap, smtp } }),
    last_validated_at: store.of(imapLogins).lastValidatedAt(address),
  }
}

/** Describes the consent for a Gmail or Outlook account. */
const grantFields = (store: UserStore, account: MailAccount) => {
  const { accountId, provider, address } = account
  // This lookup ignores `degradedReason`, so a degraded account keeps its name and its sharing
  // fields.
  const { owner, sharedThrough } = store.of(mailboxes).find(accountId) ?? {}
  const name = owner?.name
  const sendAs = sendAsOf(account)
  // No entry means that nothing is missing, so both scopes become true. An entry of ['contacts']
  // turns off only `has_contacts_scope`. Shared mailboxes get no scope fields at all.
  const missing = store.of(missingPermissions).get(accountId) ?? []
  return {
    type: provider,
    name,
    default_sender_name: name,
    display_email: address,
    ...(provider === 'outlook' && { account_type: 'enterprise' }),
    ...(sharedThrough
      ? { is_shared: true, shared_owner_email: sharedThrough }
      : {
          has_email_scope: true,
          has_calendar_scope: !missing.includes('calendar'),
          has_contacts_scope: !missing.includes('contacts'),
        }),
    send_as: sendAs,
    self_addresses: sendAs.map(identity => identity.address),
    preferred_from_address: store.of(senderSettings).get(accountId)?.preferredFromAddress ?? null,
  }
}

const statsOf = (mailbox: Mailbox | undefined) => {
  // Leaves out `message_count`, so that an unreadable mailbox differs from an empty one, which
  // reports a count of 0.
  if (!mailbox) return { mailbox_state: 'unknown' }
  const count = mailbox.messages.length
  return { mailbox_state: count > 0 ? 'not_empty' : 'empty', message_count: count }
}

const contentsOf = (mailbox: Mailbox, wanted: Wanted) => {
  // The counts at the top level of the record are those of the inbox, unlike `message_count`,
  // which covers the whole mailbox.
  const inbox = mailbox.findFolder('inbox')
  return {
    ...(inbox && countsOf(mailbox, inbox)),
    ...(wanted.folders && {
      folders: mailbox.provider === 'imap' ? imapFolderList(mailbox) : folderTree(mailbox),
    }),
    ...(wanted.groups && mailbox.provider === 'outlook' && { groups: groupsOf(mailbox) }),
  }
}

const folderRecord = (mailbox: Mailbox, folder: SampleFolder) => ({
  id: folder.id,
  name: folder.name,
  well_known_name: folder.wellKnownName,
  type: folder.wellKnownName ? 'system' : 'user',
  ...countsOf(mailbox, folder),
})

/**
 * A flat list in which `parent_folder_id` carries the nesting, while `folderTree` nests the
 * records themselves.
 */
const imapFolderList = (mailbox: Mailbox) =>
  mailbox.folders.map(folder => ({
    ...folderRecord(mailbox, folder),
    delimiter: '/',
    parent_folder_id: folder.parentId,
  }))

const folderTree = (mailbox: Mailbox) => {
  // The tree grows from the folders whose parent is null. A folder appears only if its whole chain
  // of parents does, so anything below a group folder or an unlisted folder is left out too.
  const below = (parentId: string | null) =>
    mailbox.listedFolders.filter(folder => folder.parentId === parentId && !isGroupFolderId(folder.id))
  const branchOf = (folder: SampleFolder): object => ({
    ...folderRecord(mailbox, folder),
    children: below(folder.id).map(branchOf),
  })
  // `more` is for system folders that no mail program uses. The sample mailboxes have none.
  return { primary: below(null).map(branchOf), more: [] }
}

const groupsOf = (mailbox: Mailbox) => {
  // `includes` compares by identity: the mailbox must hold the `GROUP_FOLDER` object itself, as a
  // copy with the same id would not count.
  if (!mailbox.folders.includes(GROUP_FOLDER)) return []
  return [
    {
      id: SAMPLE_GROUP.id,
      display_name: SAMPLE_GROUP.name,
      email: SAMPLE_GROUP.address,
      unread_count: countsOf(mailbox, GROUP_FOLDER).unread_count,
    },
  ]
}
