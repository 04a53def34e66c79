// The connected accounts of the signed-in user. Four states stay apart in these records: a field that is
// absent is unknown, null says that there is none, and neither means false or empty.

import type { ImapProfile } from '#shared/mail/imap-profiles.ts'

export type Folder = Readonly<{
  /** The provider's own id: an IMAP path, a Gmail label id, an Outlook folder id. Compared exactly. */
  id: string
  name: string
  wellKnownName: string | null
  unreadCount: number
  totalCount: number
  /** True only when the provider itself has just told the count; a cached one is measured again. */
  totalCountKnown?: boolean
  parentId: string | null
  /** IMAP only: the character between the levels of the path. No name may hold it. */
  delimiter?: string
  children?: readonly Folder[]
  type: 'system' | 'user'
}>

/** The top-level folders, as the server splits them for the sidebar. */
export type AccountFolders = Readonly<{
  primary?: readonly Folder[]
  more?: readonly Folder[]
}>

/** A Microsoft 365 group mailbox of which an Outlook account is a member. */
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
  /** The outcome of an earlier attempt to send as this address. */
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
  /** Identifies the account in storage. People see `displayEmail`, or this where that is null. */
  email: string
  displayEmail: string | null
  name: string
  platform: string
  /** Outlook only: an account of a private person, or of a company or school. */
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
  /** Only an explicit false means that the permission to read mail is missing. */
  hasEmailScope?: boolean
  hasCalendarScope: boolean
  hasContactsScope: boolean
  /** Whether this is a shared or delegated mailbox, which is reached through its owner's sign-in. */
  isShared?: boolean
  sharedOwnerEmail?: string | null
  folders?: AccountFolders
  /** When absent, no group block is shown at all. An empty list is an account without groups. */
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
  /**
   * Set while this device has made the record itself, for an account that was just connected and that the
   * backend does not list yet.
   */
  provisional?: true
  /** The provider has answered only in part; the reason follows. */
  providerDegraded?: true
  providerDegradedReason?: string
  foldersUnavailable?: true
}>

/** Facts that tell a mailbox that looks empty from one whose mail arrives elsewhere. */
export type MailboxStats = Readonly<{
  state?: 'empty' | 'not_empty' | 'unknown'
  messageCount: number | null
  /** The provider that receives the domain's mail. Null when the server looked and named none. */
  mailProvider?: string | null
}>

/** Why no request is made for an account until the user or an administrator acts. */
export type AuthBlockReason =
  'needs_reauth' | 'account_not_connected' | 'tenant_resource_disabled' | 'account_removed'
