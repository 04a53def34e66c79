// Usage events of connecting an account over IMAP and SMTP, from the first nudge to the connected account.
// The forms on that way report in the events' own words, so the inputs carry the names of the properties.

import { eventsOf, type TelemetryEvent } from './build-event.ts'
import { givenCode, imapTelemetryProfile } from './values.ts'

/**
 * Binds the domain once, so that the builders below pass just a name and properties.
 */
const mailEvent = eventsOf('mail')

type Code = string | null | undefined

/**
 * The type is unknown because callers may hand over anything; the builders send what
 * imapTelemetryProfile makes of it, not the raw value.
 */
type Profile = { profile: unknown }
type OptionalProfile = { profile?: unknown }

/**
 * A missing, null or empty profile gives undefined, which leaves the property out of the event.
 * Use this wherever the input may lack a profile, and call imapTelemetryProfile directly where one
 * is required.
 */
const optionalProfile = ({ profile }: OptionalProfile) =>
  profile ? imapTelemetryProfile(profile) : undefined

/**
 * Takes the event's name first and returns the finished builder. That builder picks out the
 * profile alone, so other fields on the input do not reach the event.
 */
const profileEvent =
  (name: string) =>
  ({ profile }: Profile): TelemetryEvent =>
    mailEvent(name, { profile: imapTelemetryProfile(profile) })

/**
 * These four events differ in nothing but their names, so one that needs a further property has to
 * become a builder of its own, like the next one.
 */
export const buildImapAwarenessNudgeShown = profileEvent('mail_imap_awareness_nudge_shown')
export const buildImapAwarenessNudgeDismissed = profileEvent('mail_imap_awareness_nudge_dismissed')
export const buildImapProviderSelected = profileEvent('mail_imap_provider_selected')
export const buildImapPreflightCompleted = profileEvent('mail_imap_preflight_completed')

export const buildImapAwarenessNudgeCtaClicked = (input: Profile & { surface: string }): TelemetryEvent =>
  mailEvent('mail_imap_awareness_nudge_cta_clicked', {
    profile: imapTelemetryProfile(input.profile),
    surface: input.surface,
  })

/**
 * A null or empty entry_point becomes undefined, because an event keeps null as a value but drops
 * undefined. is_reconnect is sent even when false.
 */
export const buildImapConnectFlowOpened = (
  input: OptionalProfile & { is_reconnect: boolean; entry_point?: string | null },
): TelemetryEvent =>
  mailEvent('mail_imap_connect_flow_opened', {
    profile: optionalProfile(input),
    is_reconnect: input.is_reconnect,
    entry_point: input.entry_point || undefined,
  })

/**
 * The profile is required here, while a null link_type is turned into undefined so that the
 * property is absent and not null.
 */
export const buildImapSetupHelpOpened = (
  input: Profile & { link_type?: 'official_guide' | 'provider_settings' | null },
): TelemetryEvent =>
  mailEvent('mail_imap_setup_help_opened', {
    profile: imapTelemetryProfile(input.profile),
    link_type: input.link_type || undefined,
  })

// Attempts to connect

type Attempt = Profile & { is_reconnect: boolean }

/** How the account's servers were found. */
type Discovery = { discovery_kind?: string | null; discovery_source?: string | null }

/**
 * Names its two fields one by one, so spreading the result into an event adds nothing else from
 * the input. Null and empty strings both become undefined and drop out.
 */
const discovery = (input: Discovery) => ({
  discovery_kind: input.discovery_kind || undefined,
  discovery_source: input.discovery_source || undefined,
})

/** The cause that the server gave, and which of the two servers it was. */
type Cause = { reason?: Code; server?: 'imap' | 'smtp' | null }

/**
 * Its keys, reason and server, do not occur elsewhere in the events that spread it, so the place
 * of the spread affects the order of properties but not their values.
 */
const cause = (input: Cause) => ({ reason: givenCode(input.reason), server: input.server || undefined })

/**
 * The attempt number is copied as given; counting the attempts is left to the caller.
 */
export const buildImapConnectStarted = (
  input: Attempt & Discovery & { attempt_number: number },
): TelemetryEvent =>
  mailEvent('mail_imap_connect_started', {
    profile: imapTelemetryProfile(input.profile),
    attempt_number: input.attempt_number,
    is_reconnect: input.is_reconnect,
    ...discovery(input),
  })

/**
 * duration_ms is copied without rounding or a lower limit, so the caller has to pass the number it
 * wants to see reported.
 */
export const buildImapConnectSucceeded = (
  input: Attempt & Discovery & { attempt_number: number; duration_ms: number },
): TelemetryEvent =>
  mailEvent('mail_imap_connect_succeeded', {
    profile: imapTelemetryProfile(input.profile),
    attempt_number: input.attempt_number,
    duration_ms: input.duration_ms,
    is_reconnect: input.is_reconnect,
    ...discovery(input),
  })

/**
 * The error_code key is required, though its value may be null or undefined: a caller has to say
 * so when it has no code. The reason is separate and may be omitted.
 */
export const buildImapConnectFailed = (
  input: Attempt & Discovery & Cause & { error_code: Code; attempt_number: number; duration_ms: number },
): TelemetryEvent =>
  mailEvent('mail_imap_connect_failed', {
    profile: imapTelemetryProfile(input.profile),
    error_code: givenCode(input.error_code),
    attempt_number: input.attempt_number,
    duration_ms: input.duration_ms,
    is_reconnect: input.is_reconnect,
    ...cause(input),
    ...discovery(input),
  })

/**
 * Carries neither a duration nor the discovery fields, unlike the events for success and failure.
 */
export const buildImapConnectPaused = (
  input: Attempt & { error_code: Code; attempt_number: number },
): TelemetryEvent =>
  mailEvent('mail_imap_connect_paused', {
    profile: imapTelemetryProfile(input.profile),
    error_code: givenCode(input.error_code),
    attempt_number: input.attempt_number,
    is_reconnect: input.is_reconnect,
  })

export const buildImapConnectRateLimited = (input: Attempt & { error_code: Code }): TelemetryEvent =>
  mailEvent('mail_imap_connect_rate_limited', {
    profile: imapTelemetryProfile(input.profile),
    error_code: givenCode(input.error_code),
    is_reconnect: input.is_reconnect,
  })

// Help of the assistant after a failed attempt

export const buildImapAgentHelpRequested = (
  input: Profile & Cause & { surface: string; error_code: Code; outcome?: string | null },
): TelemetryEvent =>
  mailEvent('mail_imap_agent_help_requested', {
    profile: imapTelemetryProfile(input.profile),
    surface: input.surface,
    error_code: givenCode(input.error_code),
    ...cause(input),
    outcome: input.outcome || undefined,
  })

/**
 * The outcome is required here, whereas a request for help may lack one, and the profile may be
 * missing.
 */
export const buildImapAgentCardAnswered = (input: OptionalProfile & { outcome: string }): TelemetryEvent =>
  mailEvent('mail_imap_agent_card_answered', { outcome: input.outcome, profile: optionalProfile(input) })
