// Mail servers in the backend's format: typed in by the user, preset for a provider, or discovered for a
// domain.

import { isImapSmtpProfileToken } from '#shared/mail/imap-profiles.ts'
import {
  filledText,
  firstOf,
  idText,
  recordOf,
  stringsIn,
  type WireRecord,
  wireList,
  wireText,
  wordOf,
} from '#shared/read-fields.ts'
import { cutText } from '#shared/text/cut.ts'
import type { ImapSmtpCustom, MailServerEndpoint } from '#shared/types/account.ts'
import type {
  DiscoveredServer,
  ImapSmtpCatalog,
  ImapSmtpDiscovery,
  ImapSmtpPreset,
  ImapSmtpPresetCalendar,
  ImapSmtpPresetOAuth,
} from '#shared/types/imap-setup.ts'
import { isSetupToken } from './setup-token.ts'

const TLS_MODES = ['implicit', 'starttls'] as const
const HIGHEST_PORT = 65_535
/**
 * Has no upper-case letters, so a host must be lowered before the test.
 */
const DISCOVERED_HOST = /^[a-z0-9.-]{1,253}$/
const LONGEST_DOMAIN = 253
const LONGEST_HOSTER_NAME = 80

/**
 * The servers are usable only as a pair: if either is invalid, the result is undefined and the
 * valid one is dropped too.
 */
export const parseImapSmtpCustom = (value: unknown): ImapSmtpCustom | undefined => {
  const servers = recordOf(value)
  const imap = parseEndpoint(recordOf(servers.imap))
  const smtp = parseEndpoint(recordOf(servers.smtp))
  return imap && smtp ? { imap, smtp } : undefined
}

export const parseImapSmtpCatalog = (answer: WireRecord): ImapSmtpCatalog => {
  // Read first because the free variant counts only when the handoff itself is offered.
  const agentHandoff = answer.agent_handoff === true
  return {
    presets: wireList(answer.presets).flatMap(entry => parsePreset(recordOf(entry)) ?? []),
    agentHandoff,
    agentHandoffFree: agentHandoff && answer.agent_handoff_free === true,
  }
}

export const parseImapSmtpDiscovery = (value: unknown): ImapSmtpDiscovery => {
  const found = recordOf(value)
  const profile = isImapSmtpProfileToken(found.profile) ? found.profile : null
  const oauthProvider = wordOf(['google', 'microsoft'], found.oauth_provider) ?? null
  const kind = wordOf(['preset', 'oauth', 'custom', 'unsupported'], found.kind)
  // A preset needs a known profile and OAuth a known provider. Without them the user could not
  // continue, so the kind becomes "none".
  const leadsNowhere = (kind === 'preset' && !profile) || (kind === 'oauth' && !oauthProvider)
  // Texts from the answer are cut to a fixed length, and an empty hoster name becomes null. Each
  // server is judged alone, so one may be null while the other is set, unlike in
  // `parseImapSmtpCustom`.
  return {
    domain: cutText(wireText(found.domain), LONGEST_DOMAIN),
    kind: kind && !leadsNowhere ? kind : 'none',
    profile,
    oauthProvider,
    hostedBy: cutText(wireText(found.hosted_by).trim(), LONGEST_HOSTER_NAME) || null,
    imap: parseDiscoveredServer(recordOf(found.imap)),
    smtp: parseDiscoveredServer(recordOf(found.smtp)),
    username: wordOf(['email', 'local_part'], found.username) ?? null,
  }
}

const parseHostAndPort = (server: WireRecord): Pick<MailServerEndpoint, 'host' | 'port'> | null => {
  const host = wireText(server.host).trim()
  // Accepts numeric text, so "993" becomes 993. A missing port gives NaN and an empty one gives 0,
  // and both fail the check below.
  const port = Number(server.port)
  return host && Number.isInteger(port) && port >= 1 && port <= HIGHEST_PORT ? { host, port } : null
}

/**
 * There is no default for the TLS mode: an unknown one invalidates the server.
 */
const parseEndpoint = (server: WireRecord): MailServerEndpoint | null => {
  const address = parseHostAndPort(server)
  const tls = wordOf(TLS_MODES, server.tls)
  return address && tls ? { ...address, tls } : null
}

/**
 * Stricter than `parseEndpoint`, since the host must also match the pattern for discovered names.
 */
const parseDiscoveredServer = (server: WireRecord): DiscoveredServer | null => {
  const endpoint = parseEndpoint(server)
  // Lowered so that "Mail.Example" passes the pattern; the lowered form is also the one returned.
  const host = endpoint?.host.toLowerCase() ?? ''
  if (!endpoint || !DISCOVERED_HOST.test(host)) return null
  // An unusable source does not reject the server, it is only replaced.
  const source = isSetupToken(server.source) ? server.source : 'unknown'
  return { ...endpoint, host, source, verified: server.verified === true }
}

/**
 * Null drops the preset from the catalog, while the other presets stay.
 */
const parsePreset = (entry: WireRecord): ImapSmtpPreset | null => {
  const { profile } = entry
  const imap = parsePresetEndpoint(recordOf(entry.imap))
  const smtp = parsePresetEndpoint(recordOf(entry.smtp))
  const credentialKind = wordOf(['app_password', 'account_password', 'oauth2'], entry.credential_kind)
  // "custom" is a valid profile but has no fixed servers, so it cannot be a preset.
  if (!isImapSmtpProfileToken(profile) || profile === 'custom' || !imap || !smtp || !credentialKind)
    return null
  // A revision that is missing, zero or not a number counts as 1.
  return {
    profile,
    revision: Number(entry.revision) || 1,
    displayName: idText(entry.display_name),
    helpUrl: idText(entry.help_url),
    credentialKind,
    usernameHint: idText(entry.username_hint),
    imap,
    smtp,
    calendar: parsePresetCalendar(recordOf(entry.calendar)),
    oauth: parsePresetOAuth(recordOf(entry.oauth)),
  }
}

/** Connecting only sends the profile, so a preset stays usable even with an invalid host or port. */
const parsePresetEndpoint = (server: WireRecord): MailServerEndpoint | null => {
  // Only the TLS mode is required here. An unreadable port becomes 0, which `parseHostAndPort`
  // would refuse.
  const tls = wordOf(TLS_MODES, server.tls)
  return tls ? { host: idText(server.host), port: Number(server.port) || 0, tls } : null
}

const parsePresetCalendar = (server: WireRecord): ImapSmtpPresetCalendar | null => {
  const address = parseHostAndPort(server)
  // The calendar is optional: an invalid host or port gives null and leaves the preset itself
  // valid.
  return address && { protocol: wireText(server.protocol, 'caldav'), ...address }
}

const parsePresetOAuth = (oauth: WireRecord): ImapSmtpPresetOAuth | null => {
  const namespace = wireText(oauth.namespace).trim()
  if (!namespace) return null
  const authorizePath = filledText(firstOf(oauth, 'authorize_path', 'authorizePath'))
  // `authorizePath` is left out altogether when empty, so the key's presence means that there is a
  // path.
  return { namespace, scopes: stringsIn(oauth.scopes), ...(authorizePath && { authorizePath }) }
}
