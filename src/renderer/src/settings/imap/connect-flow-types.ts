// The state of the flow that connects an IMAP account, and its inputs.

import type { ImapProfile } from '#shared/mail/imap-profiles.ts'
import type { ImapSmtpCustom, MailServerEndpoint } from '#shared/types/account.ts'
import type { ImapSmtpDiscovery, ServerSource } from '#shared/types/imap-setup.ts'

export type ServerSide = 'imap' | 'smtp'

/** The form as it is typed. */
export type ImapConnectFields = Readonly<{
  email: string
  /** An empty text stands for the address. */
  username: string
  password: string
  imapHost: string
  imapPort: number | string
  imapTls: MailServerEndpoint['tls']
  smtpHost: string
  smtpPort: number | string
  smtpTls: MailServerEndpoint['tls']
}>

export type ImapConnectServerFields = Omit<ImapConnectFields, 'email' | 'username' | 'password'>

export type ImapEndpointError = Readonly<{
  field: keyof ImapConnectServerFields
  kind: 'invalid_host' | 'ip_literal' | 'invalid_port' | 'invalid_tls'
}>

export type ImapConnectStep =
  | 'provider_select'
  | 'prepare'
  | 'credentials'
  | 'checking'
  | 'connected'
  | 'prepare_after_auth_failure'
  | 'paused_after_repeated_failure'

export type ImapConnectUiError =
  'auth_retry' | 'invalid_request' | 'transient' | 'required_fields' | 'endpoint'

/** What was tried, without the password. The servers are only there if the user has typed them. */
export type ImapConnectAttempt = Readonly<{
  profile: ImapProfile
  email: string
  username: string
  imap?: MailServerEndpoint
  smtp?: MailServerEndpoint
  imapSource?: ServerSource
  smtpSource?: ServerSource
}>

/** Why an attempt has failed, as far as the server tells. */
export type ImapConnectFailureDetail = Readonly<{
  code?: string | undefined
  reason?: string | undefined
  server?: string | undefined
  providerMessage?: string | undefined
  /** Whether the password reached the provider. */
  loginAttempted?: boolean | undefined
  retryAfterMs?: number | undefined
}>

export type ImapConnectFailure = Readonly<{
  code: string | null
  reason: string | null
  server: ServerSide | null
  providerMessage: string | null
  attempt: ImapConnectAttempt
}>

export type ImapConnectDiscoveryState = Readonly<{
  status: 'idle' | 'loading' | 'done'
  domain: string | null
  result: ImapSmtpDiscovery | null
  /** Whether at least one server was filled in. */
  applied: boolean
}>

export type ImapConnectSnapshot = Readonly<{
  step: ImapConnectStep
  profile: ImapProfile | null
  isReconnect: boolean
  fields: ImapConnectFields
  /** Which preparations are done, by their ids. */
  prepChecked: Readonly<Record<string, boolean>>
  /** Changes with each attempt, and when one is given up. */
  generation: number
  authFailureCounts: ReadonlyMap<string, number>
  pauseReason: 'repeated_auth_failure' | 'rate_limited' | null
  uiErrorKind: ImapConnectUiError | null
  endpointErrors: readonly ImapEndpointError[]
  /** The user wants something else as soon as the running attempt has ended. */
  hasDeferredAction: boolean
  lastFailure: ImapConnectFailure | null
  /** In milliseconds since the epoch. */
  rateLimitedUntil: number | null
  discovery: ImapConnectDiscoveryState
  /** The address came from the agent, and the user has not changed it. */
  emailFromAgent: boolean
}>

export type ImapConnectBeginResult =
  | Readonly<{ ok: false; reason: 'already_checking' | 'paused' | 'wrong_step' | 'required_fields' }>
  | Readonly<{ ok: false; reason: 'endpoint'; endpointErrors: readonly ImapEndpointError[] }>
  | Readonly<{
      ok: true
      generation: number
      attemptNumber: number
      profile: ImapProfile
      fields: ImapConnectFields
      /** The servers. Missing if the provider's own are used. */
      custom?: ImapSmtpCustom
    }>
