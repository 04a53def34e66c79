// The connected mailboxes of the signed-in user. Four states stay apart in these records: a field that is absent is
// unknown, null says that there is none, and neither means false or empty.

import type { ImapProfile } from '#shared/mail/imap-profiles.ts'

export type Folder = Readonly<{
  /** The provider's own id: an IMAP path, a Gmail label id, an Outlook folder id. Compared exactly. */
  id: string
  name: string
  wellKnownName: string | null
  unreadCount: number
  totalCount: number
  /** Only true when the provider itself has just told the count; a cached one is measured again. */
  totalCountKnown?: boolean
  parentId: string | null
  /** IMAP only: what parts the levels of its path. No name may hold it. */
  delimiter?: string
  children?: readonly Folder[]
  type: 'system' | 'user'
}>

/** The top-level folders, as the server splits them for the sidebar. */
export type AccountFolders = Readonly<{
  primary?: readonly Folder[]
  more?: readonly Folder[]
}>

/** A Microsoft 365 group mailbox that an Outlook account takes part in. */
export type GroupMailbox = Readonly<{
  id: string
  displayName: string
  email: string
  unreadCount: number
}>

/** An address that an account may send as. */
export type SendAsIdentity = Readonly<{
  address: string
  displayName: string
  source: 'primary' | 'alias' | 'group' | 'shared'
  verified: boolean
  confidence?: 'high' | 'low'
  groupKind?: 'unified' | 'other'
  /** What an earlier attempt to send as this address has shown. */
  learnedOutcome?: 'verified' | 'denied'
  learnedAt?: string
  learnedVia?: string
  ownedByPrincipal?: 'owned' | 'not_owned' | 'unknown'
  sendCapability?: 'supported' | 'unsupported' | 'unknown'
  providerDefault?: boolean
}>

export type MailServerEndpoint = Readonly<{
  host: string
  port: number
  tls: 'implicit' | 'starttls'
}>

export type ImapSmtpCustom = Readonly<{
  imap: MailServerEndpoint
  smtp: MailServerEndpoint
}>

export type Account = Readonly<{
  /** The provider, a hyphen and the address: "imap-ann@example.org". */
  id: string
  /** The storage identity of the mailbox. People see `displayEmail`, or this where that is null. */
  email: string
  displayEmail: string | null
  name: string
  platform: string
  /** Outlook only: a consumer's mailbox or one of a company or school. */
  accountType?: 'personal' | 'enterprise'
  imapSmtpProfile?: ImapProfile
  imapCapabilities?: readonly string[]
  imapUsername?: string
  imapSmtpCustom?: ImapSmtpCustom
  /** When the server last signed in with the stored password. */
  imapLastValidatedAt?: string | null
  avatar: string | null
  type: string
  connectedAt: string | null
  scopes?: readonly string[]
  needsReauth: boolean
  reauthReason: string | null
  reauthDetectedAt: string | null
  failureCount: number
  suspended: boolean
  /** Only an explicit false says that the right to read mail is missing. */
  hasEmailScope?: boolean
  hasCalendarScope: boolean
  hasContactsScope: boolean
  /** A shared or delegated mailbox, which lives on its owner's sign-in. */
  isShared?: boolean
  sharedOwnerEmail?: string | null
  folders?: AccountFolders
  /** Absent shows no group block at all, an empty list an account without groups. */
  groups?: readonly GroupMailbox[]
  sendAs?: readonly SendAsIdentity[]
  preferredFromAddress?: string | null
  /** The name chosen for outgoing mail; null when it was cleared. */
  senderName?: string | null
  defaultSenderName?: string | null
  selfAddresses?: readonly string[]
  oauthLoginAliases?: readonly string[]
  lastSyncTime: string | null
  syncToken: string | null
  isDefault: boolean
  isGlobalDefault?: boolean
  isConnected: boolean
  unreadCount: number
  totalCount: number
  promoSignatureEnabled?: boolean
  /** Made on this device for a mailbox that was just connected, until the backend lists it. */
  provisional?: true
  /** The provider answered only in part, and why. */
  providerDegraded?: true
  providerDegradedReason?: string
  foldersUnavailable?: true
}>

/** What tells a mailbox that looks empty from one whose mail arrives elsewhere. */
export type MailboxStats = Readonly<{
  state?: 'empty' | 'not_empty' | 'unknown'
  messageCount: number | null
  /** Who receives the domain's mail. Null when the server looked and named nobody. */
  mailProvider?: string | null
}>

/** Why no request is made for an account until the user or an administrator acts. */
export type AuthBlockReason =
  'needs_reauth' | 'account_not_connected' | 'tenant_resource_disabled' | 'account_removed'
