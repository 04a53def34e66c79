// Reads where a link of the application's main scheme leads. The backend, the browser and the system's notifications
// create such links, but any web page can open one too.

import { normalizeAllowedDomains } from '../sign-in/allowed-domains.ts'

/**
 * `Given` names parameters that are always there, `Possible` those that can be missing. With the
 * default `never` the second part adds no keys.
 */
type LinkParams<Given extends string, Possible extends string = never> = Readonly<
  Record<Given, string> & Partial<Record<Possible, string>>
>

/**
 * `name` tells the variants apart, so a check of it narrows `params`. A new route needs a variant
 * here and a case in `readRoute`.
 */
export type DeepLinkRoute =
  | Readonly<{ name: 'settings' | 'about' | 'inbox'; params?: undefined }>
  | Readonly<{ name: 'path'; params: LinkParams<'path'> }>
  | Readonly<{ name: 'openLocalPage'; params: CalendarEventPage | BookingSettingsPage }>
  | Readonly<{ name: 'notif'; params: LinkParams<never, 'emailId' | 'accountId'> }>
  | Readonly<{ name: 'reconnect'; params: LinkParams<'email' | 'platform'> }>
  | Readonly<{
      name: 'oauthBind'
      params: LinkParams<never, 'bindCode' | 'error' | 'provider' | 'clientRef'>
    }>
  | Readonly<{ name: 'oauthCompleted'; params: OauthCompletion }>
  | Readonly<{ name: 'emailDetail'; params: LinkParams<'account' | 'emailId'> }>

type CalendarEventPage = Readonly<{ page: 'calendar_event' }> &
  LinkParams<never, 'event_id' | 'calendar_provider' | 'notification_type'>

type BookingSettingsPage = Readonly<{ page: 'booking_settings'; tab?: 'cohost'; event_type_id?: string }>

/**
 * `ok` and `cancelled` are the texts 'true' and 'false', like the other parameters, which are
 * texts too. A plain truthiness check would take 'false' for true.
 */
type OauthCompletion = Readonly<Record<'ok' | 'cancelled', 'true' | 'false'>> &
  LinkParams<
    never,
    | 'errorCode'
    | 'provider'
    | 'flow'
    | 'sovereignCloud'
    | 'mailProvider'
    | 'allowedDomains'
    | 'mergedInto'
    | 'requestedEmail'
    | 'attempt'
  >

/**
 * The anchors make the whole id match: 1 to 128 letters, digits, underscores or hyphens. An id
 * with a slash or a space is left out by `readLocalPage`.
 */
const EVENT_TYPE_ID = /^[\w-]{1,128}$/

/** Returns the host and the path. Without the look-behind, a long row of slashes would block the application. */
export const routeKeyOf = ({ host, pathname }: URL): string => (host + pathname).replace(/(?<!\/)\/+$/, '')

/** Returns the route or, for the log, why there is none. */
export const readRoute = (url: URL): DeepLinkRoute | string => {
  const { host, searchParams: query } = url
  const routeKey = routeKeyOf(url)
  // These routes are recognised by the host alone, so `settings/x` opens the settings as well. The
  // two OAuth routes below share a host and are compared with their path.
  switch (host) {
    case 'open_path': {
      const path = query.get('path')
      return path ? { name: 'path', params: { path } } : 'open_path missing path param'
    }
    case 'settings':
    case 'about':
    case 'inbox':
      // The case labels narrow `host` to the three names, which are also the names of the routes.
      return { name: host }
    case 'open_local_page': {
      const params = readLocalPage(query)
      if (params) return { name: 'openLocalPage', params }
      // An unknown page leaves the switch and ends in the last line as `Unknown route
      // route:open_local_page`.
      break
    }
    case 'notif':
      return { name: 'notif', params: readParams(query, { emailId: 'emailId', accountId: 'accountId' }) }
    case 'reconnect': {
      // This route requires both parameters, so a missing one becomes an empty text instead of a
      // refusal. Whoever handles the route has to expect that.
      const [email, platform] = [query.get('email') ?? '', query.get('platform') ?? '']
      return { name: 'reconnect', params: { email, platform } }
    }
  }
  // `routeKeyOf` has already removed slashes at the end, so `oauth/bind/` arrives here as well.
  if (routeKey === 'oauth/bind') {
    const keys = { bindCode: 'bind_code', error: 'error', provider: 'provider', clientRef: 'client_ref' }
    return { name: 'oauthBind', params: readParams(query, keys) }
  }
  if (routeKey === 'oauth/redirect') return { name: 'oauthCompleted', params: readOauthCompletion(query) }
  return `Unknown route route:${routeKey}`
}

const readLocalPage = (query: URLSearchParams): CalendarEventPage | BookingSettingsPage | undefined => {
  const page = query.get('page')
  if (page === 'calendar_event') {
    const keys = {
      event_id: 'event_id',
      calendar_provider: 'calendar_provider',
      notification_type: 'notification_type',
    }
    return { page, ...readParams(query, keys) }
  }
  if (page !== 'booking_settings') return undefined
  // A missing id becomes an empty text, which the pattern rejects. Spreading the resulting `false`
  // adds no key, so optional fields are absent rather than undefined.
  const eventTypeId = query.get('event_type_id') ?? ''
  return {
    page,
    ...(query.get('tab') === 'cohost' && { tab: 'cohost' }),
    ...(EVENT_TYPE_ID.test(eventTypeId) && { event_type_id: eventTypeId }),
  }
}

const readOauthCompletion = (query: URLSearchParams): OauthCompletion => {
  const isCancelled = query.get('oauth_cancelled') === '1'
  // A cancellation outweighs success: `success=true&oauth_cancelled=1` gives `ok: 'false'` and
  // `cancelled: 'true'`. Both are 'false' after a plain failure.
  const isDone = query.get('success') === 'true' && !isCancelled
  const allowedDomains = normalizeAllowedDomains(query.get('allowed_domains'))
  // The two belong together. If one of them is missing or empty, the condition at the end of the
  // result leaves both out.
  const merge = readParams(query, { mergedInto: 'merged_into', requestedEmail: 'requested_email' })
  // The error code comes from `oauth_error` when that parameter exists, otherwise from `reason`:
  // `oauth_error=denied&reason=admin_consent` gives `denied`. An empty `oauth_error` still hides
  // `reason`, and then there is no code at all.
  return {
    ok: isDone ? 'true' : 'false',
    cancelled: isCancelled ? 'true' : 'false',
    ...readParams(query, {
      errorCode: query.has('oauth_error') ? 'oauth_error' : 'reason',
      provider: 'provider',
      flow: 'flow',
      sovereignCloud: 'sovereign_cloud',
      mailProvider: 'mail_provider',
      attempt: 'attempt',
    }),
    ...(allowedDomains && { allowedDomains }),
    ...(merge.mergedInto && merge.requestedEmail && merge),
  }
}

/** Returns the values under the names that are used here. Missing and empty ones are left out. */
const readParams = <Name extends string>(
  query: URLSearchParams,
  keys: Readonly<Record<Name, string>>,
): LinkParams<never, Name> => {
  // `keys` maps the name used here to the name in the link, for example `bindCode` to `bind_code`.
  // For a repeated parameter the first value counts.
  const params = Object.entries<string>(keys).map(([name, key]) => [name, query.get(key)])
  // The filter removes null and empty texts. The cast is needed because `Object.fromEntries` loses
  // the names of the keys.
  return Object.fromEntries(params.filter(([, text]) => text)) as LinkParams<never, Name>
}
