// What the wizard that connects an IMAP mailbox asks the backend, and what it hears.

import type { ImapProfile } from '#shared/mail/imap-profiles.ts'
import type { ImapSmtpCustom, MailServerEndpoint } from './account.ts'

export type ImapSmtpPresetCalendar = Readonly<{ protocol: string; host: string; port: number }>

export type ImapSmtpPresetOAuth = Readonly<{
  namespace: string
  scopes: readonly string[]
  authorizePath?: string
}>

/** The servers of one known provider. */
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
  /** An agent can help with a set-up that has failed. */
  agentHandoff: boolean
  agentHandoffFree: boolean
}>

export type DiscoveredServer = MailServerEndpoint &
  Readonly<{
    /** How the backend came to it. */
    source: string
    /** The backend has reached it over TLS, without a login. */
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
  /** Whether the login takes the whole address or what stands before the at sign. */
  username: 'email' | 'local_part' | null
}>

/** How the address of a server came into the form: typed, found, or found and then changed. */
export type ServerSource = 'user' | 'lookup' | 'lookup_edited'

export type ImapSmtpLogin = Readonly<{
  profile: ImapProfile
  email: string
  username: string
  password: string
  /** For the profile "custom" only. */
  custom?: ImapSmtpCustom
}>
