// Converts a connected account between its record and its row. NULL in a column means that no writer has
// known the value yet; "no", empty and unknown stay apart, so that a restart changes nothing.

import { columnText } from '../core/record-fields.ts'
import { storedValue } from '../core/stored-json.ts'

/** An account as it arrives: its fields can have the server's names. */
export type IncomingAccount = Readonly<Record<string, unknown>>

export type AccountRow = Readonly<{
  id: string
  email: string
  name: string | null
  platform: string
  avatar: string | null
  connected_at: string | null
  needs_reauth: number
  reauth_reason: string | null
  is_default: number
  is_connected: number
  failure_count: number
  suspended: number
  unread_count: number
  total_count: number
  last_sync_time: string | null
  scopes_json: string | null
  folders_json: string | null
  send_as_json: string | null
  has_email_scope: number | null
  has_calendar_scope: number | null
  has_contacts_scope: number | null
  is_shared: number | null
  shared_owner_email: string | null
  display_email: string | null
  preferred_from_address: string | null
  sender_name: string | null
  is_global_default: number | null
  groups_json: string | null
  promo_signature_enabled: number | null
}>

/** Returns null for anything that is neither true nor false. */
export const boolToNullableInt = (value: unknown): number | null =>
  typeof value === 'boolean' ? Number(value) : null

/** Stores a setting that was cleared as an empty text. */
const settingText = (value: unknown): string | null =>
  value === undefined ? null : (columnText(value) ?? '')

const jsonText = (value: unknown): string | null =>
  value === undefined || value === null ? null : JSON.stringify(value)

/** Returns 0 for a larger number: it could be written, but its row could never be read again. */
const safeCount = (value: unknown): number => (Number.isSafeInteger(value) ? Number(value) : 0)

export const accountToRow = (account: IncomingAccount & Readonly<{ id: string }>): AccountRow => {
  const either = (name: string, otherName: string): unknown => account[name] ?? account[otherName]
  const text = (name: string, otherName: string): string | null => columnText(either(name, otherName)) || null
  const isAny = (name: string, otherName: string): number =>
    Number(Boolean(account[name] || account[otherName]))
  const isConnectionKnown = either('isConnected', 'is_connected') !== undefined
  return {
    id: account.id,
    email: text('email', 'account_email') ?? '',
    name: text('name', 'display_name'),
    platform: text('platform', 'account_type') ?? 'gmail',
    avatar: text('avatar', 'avatar'),
    connected_at: text('connectedAt', 'connected_at'),
    needs_reauth: isAny('needsReauth', 'needs_reauth'),
    reauth_reason: text('reauthReason', 'reauth_reason'),
    is_default: isAny('isDefault', 'is_default'),
    is_connected: isConnectionKnown ? isAny('isConnected', 'is_connected') : 1,
    failure_count: safeCount(either('failureCount', 'failure_count')),
    suspended: isAny('suspended', 'suspended'),
    unread_count: safeCount(either('unreadCount', 'unread_count')),
    total_count: safeCount(either('totalCount', 'total_count')),
    last_sync_time: text('lastSyncTime', 'last_sync_time'),
    scopes_json: jsonText(account.scopes),
    folders_json: jsonText(account.folders),
    send_as_json: jsonText(either('sendAs', 'send_as')),
    has_email_scope: boolToNullableInt(either('hasEmailScope', 'has_email_scope')),
    has_calendar_scope: boolToNullableInt(either('hasCalendarScope', 'has_calendar_scope')),
    has_contacts_scope: boolToNullableInt(either('hasContactsScope', 'has_contacts_scope')),
    is_shared: boolToNullableInt(either('isShared', 'is_shared')),
    shared_owner_email: text('sharedOwnerEmail', 'shared_owner_email'),
    display_email: text('displayEmail', 'display_email'),
    preferred_from_address: settingText(account.preferredFromAddress),
    sender_name: settingText(account.senderName),
    is_global_default:
      account.isGlobalDefault === undefined ? null : Number(Boolean(account.isGlobalDefault)),
    groups_json: jsonText(account.groups),
    promo_signature_enabled: boolToNullableInt(either('promoSignatureEnabled', 'promo_signature_enabled')),
  }
}

type Known<Fields> = { readonly [Name in keyof Fields]?: NonNullable<Fields[Name]> }

/** Leaves out fields that are null. */
const omitNulls = <Fields extends Readonly<Record<string, unknown>>>(fields: Fields): Known<Fields> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null)) as Known<Fields>

const nullableBool = (value: number | null): boolean | null => (value === null ? null : value === 1)

/** Converts a row. The result goes through the parser of accounts, like an answer of the server. */
export const accountFromRow = (row: AccountRow) => ({
  id: row.id,
  email: row.email,
  name: row.name,
  platform: row.platform,
  avatar: row.avatar,
  connectedAt: row.connected_at,
  needsReauth: row.needs_reauth === 1,
  reauthReason: row.reauth_reason,
  isDefault: row.is_default === 1,
  isConnected: row.is_connected === 1,
  failureCount: row.failure_count,
  suspended: row.suspended === 1,
  unreadCount: row.unread_count,
  totalCount: row.total_count,
  lastSyncTime: row.last_sync_time,
  sharedOwnerEmail: row.shared_owner_email,
  displayEmail: row.display_email,
  scopes: storedValue(row.scopes_json) ?? null,
  folders: storedValue(row.folders_json) ?? null,
  sendAs: storedValue(row.send_as_json) ?? null,
  ...omitNulls({
    groups: storedValue(row.groups_json) ?? null,
    hasEmailScope: nullableBool(row.has_email_scope),
    hasCalendarScope: nullableBool(row.has_calendar_scope),
    hasContactsScope: nullableBool(row.has_contacts_scope),
    isShared: nullableBool(row.is_shared),
    isGlobalDefault: nullableBool(row.is_global_default),
    promoSignatureEnabled: nullableBool(row.promo_signature_enabled),
  }),
  // These are null when the setting was cleared, and absent when it was never known.
  ...(row.preferred_from_address !== null && { preferredFromAddress: row.preferred_from_address || null }),
  ...(row.sender_name !== null && { senderName: row.sender_name || null }),
})

export type StoredAccount = ReturnType<typeof accountFromRow>
