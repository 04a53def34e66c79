// What the setup of an IMAP account asks the backend, and the answers.

import type { ImapProfile } from '#shared/mail/imap-profiles.ts'
import type { ImapSmtpCustom, MailServerEndpoint } from './account.ts'

export type ImapSmtpPresetCalendar = Readonly<{ protocol: string; host: string; port: number }>

export type ImapSmtpPresetOAuth = Readonly<{
  namespace: string
  scopes: readonly string[]
  authorizePath?: string
}>

/** The servers of a known provider. */
export type ImapSmtpPreset = Readonly<{
  profile: Exclude<ImapProfile, 'custom'>
  revision: number
  displayName: string
  helpUrl: string
  credentialKind: 'app_password' | 'account_password' | 'oauth2'
  usernameHint: string
  imap: MailServerEndpoint
  smtp: MailServerEndpoint
  calendar: ImapSmtpPresetCalendar | null
  oauth: ImapSmtpPresetOAuth | null
}>

export type ImapSmtpCatalog = Readonly<{
  presets: readonly ImapSmtpPreset[]
  /** Whether an agent can help after a failed setup. */
  agentHandoff: boolean
  agentHandoffFree: boolean
}>

export type DiscoveredServer = MailServerEndpoint &
  Readonly<{
    /** How the backend found the server. */
    source: string
    /** Whether the backend has reached the server over TLS, without a login. */
    verified: boolean
  }>

export type ImapSmtpDiscovery = Readonly<{
  domain: string
  kind: 'preset' | 'oauth' | 'custom' | 'unsupported' | 'none'
  profile: ImapProfile | null
  oauthProvider: 'google' | 'microsoft' | null
  /** The company that hosts the domain's mail. */
  hostedBy: string | null
  imap: DiscoveredServer | null
  smtp: DiscoveredServer | null
  /** Whether the user name is the whole address or the part before the at sign. */
  username: 'email' | 'local_part' | null
}>

/** How the address of a server came into the form: typed, found, or found and then edited. */
export type ServerSource = 'user' | 'lookup' | 'lookup_edited'

export type ImapSmtpLogin = Readonly<{
  profile: ImapProfile
  email: string
  username: string
  password: string
  /** Only for the profile "custom". */
  custom?: ImapSmtpCustom
}>
