// Reads an account of the backend's list, or a row of the local cache, and so accepts each field under its
// wire name and its own name. IMAP entries of the list have another format, see `imap-account.ts`.

import { isImapSmtpProfileToken } from '#shared/mail/imap-profiles.ts'
import { isRecord } from '#shared/outside-values.ts'
import {
  firstOf,
  omitUndefined,
  recordOf,
  stringsIn,
  textOrNull,
  type WireRecord,
  wireBoolean,
  wireList,
  wireNumber,
  wireText,
  wordOf,
} from '#shared/read-fields.ts'
import type { Account, AccountFolders, Folder, GroupMailbox, SendAsIdentity } from '#shared/types/account.ts'
import { toStringList } from './recipients.ts'

/**
 * Returns null only when the entry is no record. Missing ids or addresses do not reject it, so
 * callers that need them must check for themselves.
 */
export const parseAccount = (entry: unknown): Account | null => {
  if (!isRecord(entry)) return null
  // The wire name comes first in each call, ahead of the name used in the cache.
  const read = (...keys: readonly string[]) => firstOf(entry, ...keys)
  const profile = read('profile', 'imapSmtpProfile')
  // Undefined fields are removed, so a caller can tell "not mentioned" from "empty" by looking for
  // the key. This matters for fields such as `folders`, `groups` and `sendAs`: an absent list
  // leaves no key, while an empty one stays as an empty list. Flags compared with `=== true` are
  // false when missing; `isConnected` is the reverse and turns false only on an explicit false.
  return omitUndefined<Account>({
    id: wireText(entry.id),
    email: wireText(entry.email),
    displayEmail: textOrNull(read('display_email', 'displayEmail')),
    name: wireText(entry.name),
    platform: wireText(read('platform', 'type')),
    accountType: wordOf(['personal', 'enterprise'], read('account_type', 'accountType')),
    imapSmtpProfile: isImapSmtpProfileToken(profile) ? profile : undefined,
    imapCapabilities: toStringList(read('capabilities', 'imapCapabilities')),
    avatar: textOrNull(read('photo_url', 'avatar')),
    type: wireText(entry.type),
    connectedAt: textOrNull(read('connected_at', 'connectedAt')),
    scopes: toStringList(entry.scopes),
    needsReauth: read('needs_reauth', 'needsReauth') === true,
    reauthReason: textOrNull(read('reauth_reason', 'reauthReason')),
    reauthDetectedAt: textOrNull(read('reauth_detected_at', 'reauthDetectedAt')),
    failureCount: wireNumber(read('failure_count', 'failureCount')),
    suspended: entry.suspended === true,
    hasEmailScope: wireBoolean(read('has_email_scope', 'hasEmailScope')),
    hasCalendarScope: read('has_calendar_scope', 'hasCalendarScope') === true,
    hasContactsScope: read('has_contacts_scope', 'hasContactsScope') === true,
    isShared: read('is_shared', 'isShared') === true,
    sharedOwnerEmail: textOrNull(read('shared_owner_email', 'sharedOwnerEmail')),
    folders: parseFolderTree(entry.folders),
    groups: Array.isArray(entry.groups) ? entry.groups.flatMap(group => parseGroup(group) ?? []) : undefined,
    sendAs: parseSendAs(read('send_as', 'sendAs')),
    preferredFromAddress: readSetting(entry, 'preferred_from_address', 'preferredFromAddress'),
    senderName: readSetting(entry, 'sender_name', 'senderName'),
    defaultSenderName: readSetting(entry, 'default_sender_name', 'defaultSenderName'),
    selfAddresses: parseAddresses(read('self_addresses', 'selfAddresses')),
    oauthLoginAliases: parseAddresses(read('oauth_login_aliases', 'oauthLoginAliases')),
    lastSyncTime: textOrNull(read('last_sync_time', 'lastSyncTime')),
    syncToken: textOrNull(read('sync_token', 'syncToken')),
    isDefault: read('is_default', 'isDefault') === true,
    isGlobalDefault: wireBoolean(read('is_global_default', 'isGlobalDefault')),
    isConnected: read('is_connected', 'isConnected') !== false,
    unreadCount: wireNumber(read('unread_count', 'unreadCount')),
    totalCount: wireNumber(read('total_count', 'totalCount')),
    promoSignatureEnabled: wireBoolean(read('promo_signature_enabled', 'promoSignatureEnabled')),
  })
}

/**
 * Reads a folder in either format and, through `parseFolders`, its children to any depth. IMAP
 * entries of the backend's list go through `_parseImapFolder` instead, which derives roles and
 * parents.
 */
export const parseFolder = (entry: unknown): Folder | null => {
  if (!isRecord(entry)) return null
  // `delimiter` and `children` are added only when the entry has them in the right type, so a leaf
  // does not get an empty list of children. A type other than exactly "user" is read as "system".
  return {
    id: wireText(entry.id),
    name: wireText(entry.name),
    wellKnownName: textOrNull(firstOf(entry, 'well_known_name', 'wellKnownName')),
    unreadCount: wireNumber(firstOf(entry, 'unread_count', 'unreadCount')),
    totalCount: wireNumber(firstOf(entry, 'total_count', 'totalCount')),
    // A count that was stored in the cache may be stale.
    totalCountKnown: 'total_count' in entry,
    parentId: textOrNull(firstOf(entry, 'parent_folder_id', 'parent_id', 'parentId')),
    ...(typeof entry.delimiter === 'string' && { delimiter: entry.delimiter }),
    ...(Array.isArray(entry.children) && { children: parseFolders(entry.children) }),
    type: entry.type === 'user' ? 'user' : 'system',
  }
}

/**
 * A group is identified by its id alone; without one it is null, and `parseAccount` leaves it out
 * of the list. The name and the address may be empty.
 */
export const parseGroup = (entry: unknown): GroupMailbox | null => {
  const group = recordOf(entry)
  // `recordOf` lets a malformed entry such as the number 5 fall through to the id check instead of
  // failing on the field access.
  const id = wireText(group.id)
  if (!id) return null
  return {
    id,
    displayName: wireText(firstOf(group, 'display_name', 'displayName', 'name')),
    email: wireText(group.email),
    unreadCount: wireNumber(firstOf(group, 'unread_count', 'unreadCount')),
  }
}

/**
 * Something other than a list gives undefined, which means that the identities are unknown. A list
 * whose entries are all invalid gives an empty list, which means that there are none.
 */
export const parseSendAs = (list: unknown): readonly SendAsIdentity[] | undefined =>
  Array.isArray(list) ? list.flatMap(entry => parseIdentity(recordOf(entry)) ?? []) : undefined

/** Returns null for a setting that was cleared, and undefined when the record does not mention it. */
export const readSetting = (entry: WireRecord, wireKey: string, key: string): string | null | undefined => {
  // Tests for the key and not for a value: a null under the wire name means cleared, and falling
  // back to the cached name would bring the old setting back.
  const value = wireKey in entry ? entry[wireKey] : entry[key]
  // Blank text counts as cleared, so "  " gives null and " Ann " gives "Ann".
  if (typeof value === 'string') return value.trim() || null
  // A value of another type, such as 5, is treated as if it were not mentioned.
  return value === null ? null : undefined
}

/**
 * Entries that are no records are skipped, since `flatMap` flattens the empty list that replaces
 * null.
 */
const parseFolders = (list: unknown): readonly Folder[] =>
  wireList(list).flatMap(entry => parseFolder(entry) ?? [])

/**
 * A record that lacks one of the two lists still gives a tree, with that list empty. Without a
 * record the folders stay unknown.
 */
const parseFolderTree = (tree: unknown): AccountFolders | undefined =>
  isRecord(tree) ? { primary: parseFolders(tree.primary), more: parseFolders(tree.more) } : undefined

/**
 * Trims each address and drops blank ones: `flatMap` flattens the empty list away but keeps a
 * string whole.
 */
const parseAddresses = (list: unknown): readonly string[] | undefined =>
  Array.isArray(list) ? stringsIn(list).flatMap(address => address.trim() || []) : undefined

const parseIdentity = (entry: WireRecord): SendAsIdentity | null => {
  // Trimmed before the check, so an address of spaces does not become an identity.
  const address = wireText(entry.address).trim()
  if (!address) return null
  const read = (...keys: readonly string[]) => firstOf(entry, ...keys)
  // An identity is taken as verified unless the entry says false, and as an alias when its source
  // is missing or unknown. The other choices stay absent when their word is not in the list, so
  // new words from the backend are ignored and do not reach the app.
  return omitUndefined<SendAsIdentity>({
    address,
    displayName: wireText(read('display_name', 'displayName')),
    source: wordOf(['primary', 'alias', 'group', 'shared'], entry.source) ?? 'alias',
    verified: entry.verified !== false,
    confidence: wordOf(['high', 'low'], entry.confidence),
    groupKind: wordOf(['unified', 'other'], read('group_kind', 'groupKind')),
    learnedOutcome: wordOf(['verified', 'denied'], read('learned_outcome', 'learnedOutcome')),
    learnedAt: textOrNull(read('learned_at', 'learnedAt')) ?? undefined,
    learnedVia: textOrNull(read('learned_via', 'learnedVia')) ?? undefined,
    ownedByPrincipal: wordOf(
      ['owned', 'not_owned', 'unknown'],
      read('owned_by_principal', 'ownedByPrincipal'),
    ),
    sendCapability: wordOf(
      ['supported', 'unsupported', 'unknown'],
      read('send_capability', 'sendCapability'),
    ),
    providerDefault: wireBoolean(read('provider_default', 'providerDefault')),
  })
}
