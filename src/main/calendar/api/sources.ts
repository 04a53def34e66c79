/*
 * Turns calls about subscribed feeds and CalDAV accounts into requests under one server path, and
 * the answers into typed values. A call sends through the shared transport and hands the finished
 * request to `readAnswer` or `readDeletion`, which throw for a refusal. Parsers then check the
 * payload field by field. Lists drop the entries that a parser rejects, whereas a call that must
 * return one result throws a `CalendarApiError`. Nothing is kept here between calls.
 */
import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  omitUndefined,
  stringsIn,
  type WireRecord,
  wireList,
  wordOf,
} from '#shared/read-fields.ts'
import type {
  CalendarSourceDiscovery,
  CalendarSourceProvider,
  CalendarSubscription,
  SourceChanges,
  SourceConnectParams,
  SourceCredentials,
  SubscriptionCalendar,
} from '#shared/types/calendar-accounts.ts'
import { CalendarApiError } from './errors.ts'
import { type CalendarApi, logCall, payloadOf, readAnswer, readDeletion } from './transport.ts'

const SOURCES = '/api/ai-calendar/sources'

/**
 * Refusals are not logged: they can quote the address that the server has tried, and the address of a private feed is
 * as secret as a password.
 */
const CONFIDENTIAL = { logsRefusal: false }

/** For requests during which the server reads the feed or logs in to the account. */
const WITH_CONTACT = { ...CONFIDENTIAL, timeout: 60_000 }

const DEFAULT_POLL_INTERVAL_S = 3600

/**
 * `as const` keeps the two literal words, so that the parsers yield a narrow type. Any other kind
 * is rejected: a subscription is left out of the list, and a discovery fails.
 */
const KINDS = ['caldav', 'ics'] as const

/**
 * The id is encoded so that a slash in it cannot change the path: `a/b` with `/refresh` ends in
 * `/a%2Fb/refresh`. `rest` is appended as it stands and must bring its own slash.
 */
const sourcePath = (sourceId: string, rest = ''): string =>
  `${SOURCES}/${encodeURIComponent(sourceId)}${rest}`

/**
 * Manages feeds and CalDAV accounts, which the server reads for the user. A password or the address of a private feed
 * is sent in one request and stored nowhere.
 */
export const calendarSources = ({ transport }: CalendarApi) => ({
  async listCalendarSources(): Promise<readonly CalendarSubscription[]> {
    const action = 'listCalendarSources'
    const { sources } = payloadOf(readAnswer(await transport.get(action, SOURCES), action))
    // A rejected entry becomes an empty list, which `flatMap` drops, so one malformed source does
    // not hide the others.
    const subscriptions = wireList(sources).flatMap(source => parseSubscription(source) ?? [])
    // A `disabled` source counts as failing too. A status that the parser does not know has
    // already become `active` and is not counted.
    const failing = subscriptions.filter(({ status }) => status !== 'active').length
    logCall('info', action, { count: subscriptions.length, failing })
    return subscriptions
  },

  async listCalendarSourceProviders(): Promise<readonly CalendarSourceProvider[]> {
    const action = 'listCalendarSourceProviders'
    const { providers } = payloadOf(readAnswer(await transport.get(action, `${SOURCES}/providers`), action))
    return wireList(providers).flatMap(provider => parseProvider(provider) ?? [])
  },

  /** Finds out what an address leads to. No password is sent, because the address may name a wrong host. */
  async discoverCalendarSource(input: string): Promise<CalendarSourceDiscovery> {
    const action = 'discoverCalendarSource'
    // The input may itself be the secret address of a private feed, so a refusal that quotes it
    // must stay out of the log.
    const client = await transport.post(action, `${SOURCES}/discover`, { body: { input } }, CONFIDENTIAL)
    const discovery = parseDiscovery(payloadOf(readAnswer(client, action)))
    // The server has accepted the request by now, so the error carries 0, the envelope's status
    // for success. It means that the kind was missing or unknown.
    if (!discovery) throw new CalendarApiError(`${action} returned no usable endpoint`, 0)
    const { kind, needsCredentials, derivedFrom } = discovery
    logCall('info', action, { kind, needs_credentials: needsCredentials, derived_from: derivedFrom ?? '-' })
    return discovery
  },

  async connectCalendarSource(source: SourceConnectParams): Promise<CalendarSubscription> {
    const action = 'connectCalendarSource'
    const client = await transport.post(action, SOURCES, { body: connectBody(source) }, WITH_CONTACT)
    const subscription = requireSubscription(readAnswer(client, action), action)
    const { kind, calendars } = subscription
    // Counts by the right of each calendar, which is parsed separately from the right of the
    // source as a whole.
    const writable = calendars.filter(({ canEdit }) => canEdit).length
    logCall('info', action, { kind, calendars: calendars.length, writable })
    return subscription
  },

  async updateCalendarSource(sourceId: string, changes: SourceChanges): Promise<CalendarSubscription> {
    const action = 'updateCalendarSource'
    // Changes that are not given are left out of the body: `{ pollIntervalS: 900 }` is sent as `{
    // poll_interval_s: 900 }` and says nothing about the name or the colour.
    const body = omitUndefined({
      display_name: changes.displayName,
      poll_interval_s: changes.pollIntervalS,
      color: changes.color,
      calendar_enabled: changes.calendarEnabled,
    })
    const client = await transport.patch(action, sourcePath(sourceId), { body })
    return requireSubscription(readAnswer(client, action), action)
  },

  async replaceCalendarSourceCredentials(
    sourceId: string,
    credentials: SourceCredentials,
  ): Promise<CalendarSubscription> {
    const action = 'replaceCalendarSourceCredentials'
    const path = sourcePath(sourceId, '/credentials')
    // The credentials go out under the keys they already have, unlike the bodies built for
    // connecting and updating. Renaming a field of `SourceCredentials` would therefore change what
    // the server receives.
    const client = await transport.post(action, path, { body: credentials }, WITH_CONTACT)
    return requireSubscription(readAnswer(client, action), action)
  },

  async refreshCalendarSource(sourceId: string): Promise<void> {
    const action = 'refreshCalendarSource'
    // The envelope is read only so that a refusal throws. The caller learns nothing about the new
    // state of the source from this call.
    readAnswer(await transport.post(action, sourcePath(sourceId, '/refresh'), {}, WITH_CONTACT), action)
  },

  async deleteCalendarSource(sourceId: string): Promise<void> {
    const action = 'deleteCalendarSource'
    // A repeated DELETE that finds nothing counts as success, because the first one may have
    // removed the source before the connection broke. If the request was not repeated, "not found"
    // still throws.
    readDeletion(await transport.delete(action, sourcePath(sourceId)), action)
    logCall('info', `${action} removed`)
  },
})

/**
 * An empty name or provider id is left out, but a CalDAV body carries `username` and `password`
 * even when the caller gives neither. For `ics` the spread value is `false`, which adds no keys,
 * so credentials are not sent with a feed.
 */
const connectBody = ({ kind, url, displayName, username, password, providerId }: SourceConnectParams) =>
  omitUndefined({
    kind,
    url,
    display_name: displayName || undefined,
    ...(kind === 'caldav' && {
      username: username ?? '',
      password: password ?? '',
      provider_id: providerId || undefined,
    }),
  })

/**
 * Looks only under `data`, without the fallback of `payloadOf`, so a source that stands beside the
 * status is not accepted.
 */
const requireSubscription = (envelope: WireRecord, action: string): CalendarSubscription => {
  const subscription = parseSubscription(envelope.data)
  if (!subscription) throw new CalendarApiError(`${action} returned no source`, 0)
  return subscription
}

/** A right that the server does not name is missing: no write to a feed can succeed. */
const parseRights = (raw: WireRecord) => ({
  canEdit: raw.can_edit === true,
  canCreate: raw.can_create === true,
  canDelete: raw.can_delete === true,
  canInvite: raw.can_invite === true,
  canReply: raw.can_reply === true,
})

/**
 * Only the id and a known kind are required; other fields have fallbacks. `{ source_id: 's1',
 * kind: 'ics' }` gives a source named `s1` that is `active`, has no rights and is polled every
 * 3600 seconds.
 */
const parseSubscription = (raw: unknown): CalendarSubscription | null => {
  if (!isRecord(raw)) return null
  const sourceId = filledText(raw.source_id)
  const kind = wordOf(KINDS, raw.kind)
  if (!sourceId || !kind) return null
  return {
    sourceId,
    kind,
    displayName: filledText(raw.display_name) ?? sourceId,
    displayUrl: filledText(raw.display_url) ?? '',
    host: filledText(raw.host) ?? '',
    authKind: wordOf(['basic'], raw.auth_kind) ?? 'none',
    username: filledText(raw.username) ?? null,
    ...parseRights(raw),
    isProviderSubscription: raw.is_provider_subscription === true,
    pollIntervalS: finiteNumber(raw.poll_interval_s) ?? DEFAULT_POLL_INTERVAL_S,
    status: wordOf(['auth_failed', 'unreachable', 'disabled'], raw.status) ?? 'active',
    lastErrorCode: filledText(raw.last_error_code) ?? null,
    lastSuccessAt: finiteNumber(raw.last_success_at) ?? null,
    consecutiveFailures: finiteNumber(raw.consecutive_failures) ?? 0,
    calendars: wireList(raw.calendars).flatMap(calendar => parseCalendar(calendar) ?? []),
  }
}

/**
 * The defaults run in opposite directions: a right needs an explicit `true`, while
 * `supportsEvents` and `enabled` hold unless the server sends exactly `false`. A missing colour,
 * sync status or total is left out instead of being null.
 */
const parseCalendar = (raw: unknown): SubscriptionCalendar | null => {
  if (!isRecord(raw)) return null
  const calendarId = filledText(raw.calendar_id)
  if (!calendarId) return null
  return omitUndefined({
    calendarId,
    name: filledText(raw.name) ?? calendarId,
    color: filledText(raw.color),
    ...parseRights(raw),
    supportsEvents: raw.supports_events !== false,
    enabled: raw.enabled !== false,
    lastSyncStatus: filledText(raw.last_sync_status),
    totalEvents: finiteNumber(raw.total_events),
  })
}

/**
 * Only the kind is required. `url` can be null in a valid discovery, so callers must check it
 * before they connect.
 */
const parseDiscovery = (raw: WireRecord): CalendarSourceDiscovery | null => {
  const kind = wordOf(KINDS, raw.kind)
  if (!kind) return null
  return {
    kind,
    url: filledText(raw.url) ?? null,
    displayUrl: filledText(raw.display_url) ?? '',
    origin: filledText(raw.origin) ?? '',
    needsCredentials: raw.needs_credentials === true,
    providerId: filledText(raw.provider_id) ?? null,
    displayName: filledText(raw.display_name) ?? null,
    credentialHelpUrl: filledText(raw.credential_help_url) ?? null,
    credentialLabel: filledText(raw.credential_label) ?? null,
    usernameHint: filledText(raw.username_hint) ?? null,
    derivedFrom: filledText(raw.derived_from) ?? null,
  }
}

/**
 * Without a host the entry is dropped, even if it has an id; the other fields have fallbacks.
 */
const parseProvider = (raw: unknown): CalendarSourceProvider | null => {
  if (!isRecord(raw)) return null
  const [providerId, host] = [filledText(raw.provider_id), filledText(raw.host)]
  if (!providerId || !host) return null
  return {
    providerId,
    host,
    displayName: filledText(raw.display_name) ?? providerId,
    credentialLabel: filledText(raw.credential_label) ?? 'app_password',
    credentialHelpUrl: filledText(raw.credential_help_url) ?? null,
    usernameHint: filledText(raw.username_hint) ?? 'email',
    emailDomains: stringsIn(raw.email_domains),
  }
}
