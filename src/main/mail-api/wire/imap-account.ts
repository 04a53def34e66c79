/*
 * Turns a backend entry for an IMAP mailbox into the same `Account` shape that `parseAccount`
 * gives. The identifying fields are checked first and a failure gives null; after that, missing
 * details get defaults. Folders, server settings and the sender name are left to the neighbouring
 * readers.
 */
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { imapProfileLabel, isImapSmtpProfileToken } from '#shared/mail/imap-profiles.ts'
import {
  filledText,
  firstOf,
  omitUndefined,
  recordOf,
  stringsIn,
  textOrNull,
  wireBoolean,
  wireNumber,
  wireText,
} from '#shared/read-fields.ts'
import type { Account } from '#shared/types/account.ts'
import { readSetting } from './account.ts'
import { parseImapFolderTree } from './imap-folder.ts'
import { parseImapSmtpCustom } from './imap-setup.ts'

/** Reads an IMAP entry of the list, or the answer after connecting. Use `parseAccount` for a cached one. */
export const parseImapAccount = (value: unknown): Account | null => {
  const entry = recordOf(value)
  const id = wireText(entry.id)
  const email = filledText(entry.email)
  const { profile } = entry
  // All three are required together. The id must have the form of an IMAP account, so entries of
  // other account kinds are turned away here.
  if (!isImapAccountId(id) || !email || !isImapSmtpProfileToken(profile)) return null
  const needsReauth = entry.needs_reauth === true
  // Read ahead because it also stands in for the connection time when the entry has no creation
  // date.
  const validatedAt = textOrNull(entry.last_validated_at)
  // Calendar and contact access are always off, and the mailbox's own address is its one sending
  // identity. Server settings are read only for the "custom" profile. A reauthentication reason is
  // kept only while reauthentication is needed, so a leftover reason is not shown. Unlike in
  // `parseAccount`, a missing promo signature flag is false here and not unknown.
  return omitUndefined<Account>({
    id,
    email,
    displayEmail: email,
    name: imapProfileLabel(profile),
    platform: 'imap',
    promoSignatureEnabled: firstOf(entry, 'promo_signature_enabled', 'promoSignatureEnabled') === true,
    imapSmtpProfile: profile,
    imapUsername: wireText(entry.username).trim() || email,
    imapSmtpCustom: profile === 'custom' ? parseImapSmtpCustom(entry.custom) : undefined,
    imapCapabilities: stringsIn(entry.capabilities),
    imapLastValidatedAt: validatedAt,
    avatar: null,
    type: 'imap',
    connectedAt: textOrNull(entry.created_at) ?? validatedAt,
    scopes: [],
    needsReauth,
    reauthReason: needsReauth ? (filledText(entry.reauth_reason) ?? null) : null,
    reauthDetectedAt: null,
    failureCount: 0,
    suspended: entry.suspended === true,
    hasEmailScope: true,
    hasCalendarScope: false,
    hasContactsScope: false,
    folders: Array.isArray(entry.folders) ? parseImapFolderTree(entry.folders) : undefined,
    senderName: readSetting(entry, 'sender_name', 'senderName'),
    defaultSenderName: null,
    sendAs: [
      {
        address: email,
        displayName: '',
        source: 'primary',
        verified: true,
        confidence: 'high',
        ownedByPrincipal: 'owned',
      },
    ],
    selfAddresses: [email],
    lastSyncTime: null,
    syncToken: null,
    isDefault: entry.is_default === true,
    isGlobalDefault: wireBoolean(entry.is_global_default),
    isConnected: true,
    unreadCount: wireNumber(entry.unread_count),
    totalCount: 0,
  })
}
