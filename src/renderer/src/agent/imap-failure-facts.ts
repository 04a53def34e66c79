// Describes for the agent why an account could not be connected. Never includes the password.

import type { MailServerEndpoint } from '#shared/types/account.ts'
import type { ServerSource } from '#shared/types/imap-setup.ts'
import { onOneLine } from './context/anchors.ts'

export type ImapAgentHelpRequest = Readonly<{
  email: string
  profile: string
  username: string
  /**
   * Endpoints reach the agent only with the custom profile. One that is left out is shown as a
   * dash.
   */
  imap?: MailServerEndpoint
  smtp?: MailServerEndpoint
  imapSource?: ServerSource
  smtpSource?: ServerSource
  /** Unknown values are empty. */
  code: string
  reason: string
  server: string
  providerMessage: string
  /** The message in the form. */
  shown: string
}>

const CUSTOM_PROFILE = 'custom'

/**
 * The record type demands a text for each source, so a new source does not compile until it is
 * described here.
 */
const SERVER_SOURCE_TEXT: Readonly<Record<ServerSource, string>> = {
  lookup: 'filled in by the server lookup',
  lookup_edited: 'host from the server lookup, port or security changed by the user',
  user: 'typed by the user',
}

const describeEndpoint = (endpoint?: MailServerEndpoint, source?: ServerSource): string => {
  if (!endpoint) return '-'
  const server = `${endpoint.host}:${endpoint.port} (${endpoint.tls})`
  // Without a source, the endpoint is given with no claim about where it came from.
  return source ? `${server} — ${SERVER_SOURCE_TEXT[source]}` : server
}

export const imapAgentHelpFacts = (request: ImapAgentHelpRequest): string => {
  const { email, profile, username, code, reason, server, providerMessage, shown } = request
  // Optional lines are spread from arrays, so an absent one leaves no blank line after joining.
  // Unknown values are empty strings, which is why the fallbacks use || and not ??, which would
  // keep them. Empty parts of the error are dropped before joining, and "unknown" appears only if
  // all three are empty. Messages are put on one line so that their text cannot pass for another
  // labelled fact.
  return [
    `address: ${email}`,
    `provider: ${profile || CUSTOM_PROFILE}`,
    `login username: ${username || email}`,
    ...(profile === CUSTOM_PROFILE
      ? [
          `IMAP: ${describeEndpoint(request.imap, request.imapSource)}`,
          `SMTP: ${describeEndpoint(request.smtp, request.smtpSource)}`,
        ]
      : []),
    `error: ${[code, reason, server].filter(Boolean).join(' / ') || 'unknown'}`,
    ...(providerMessage ? [`provider said: ${onOneLine(providerMessage)}`] : []),
    ...(shown ? [`form showed: ${onOneLine(shown)}`] : []),
  ].join('\n')
}
