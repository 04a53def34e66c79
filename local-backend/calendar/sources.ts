// The feeds and CalDAV accounts to which the sample user subscribes. Their events are stored with all others.

import { readPublishedEvents } from '../mail/invitation-file.ts'
import {
  SAMPLE_CALENDAR_SERVERS,
  SAMPLE_FEED,
  type SampleCalendarServer,
} from '../sample/calendars/sources.ts'
import { calendarRefusal } from './calendar-refusal.ts'
import type { CalendarContext } from './calendars.ts'
import { eventIdOf } from './event-ids.ts'
import { createEvent } from './new-event.ts'
import { timeOfPlanned } from './planned-time.ts'
import { fieldsOf } from './received-mail.ts'
import type { CalendarOwner, CalendarRecord } from './records.ts'
import { ruleFromFile } from './repetition.ts'
import { findTarget } from './source-addresses.ts'
import type { NewSource, SourceChange, SourceCredentials } from './source-shapes.ts'

/**
 * Keeps the user's subscriptions in memory, by source id, while their calendars and events lie in
 * the shared calendar store. Events of the CalDAV servers are entered up front, and subscribing
 * only switches them on; a feed is read anew each time its source is stored by `put`. Connecting,
 * refreshing and renewing a login check the password first and then call `put`, which marks the
 * source as working. Answers to clients are built by recordOf from the subscription and the
 * present state of the calendars.
 */
type Source = Readonly<{
  owner: CalendarOwner
  name: string
  host: string
  displayUrl: string
  /** The server of a CalDAV account and the login that the user has entered. */
  login?: Readonly<{ server: SampleCalendarServer; username: string; password: string }>
  /** Whether a task list is shown, by the id of the list. */
  taskListEnabled: Readonly<Record<string, boolean>>
  pollIntervalS: number
  /**
   * In whole seconds since 1970, not milliseconds.
   */
  lastSuccessAt: number
  /**
   * Failed refreshes since the last success. Above 0, recordOf reports the source as
   * "auth_failed".
   */
  failures: number
}>

const DEFAULT_POLL_INTERVAL_S = 3600

/**
 * The passwords that the CalDAV servers accept, by source id. Tests change one as if the user had done so at
 * the server.
 */
export const calendarServerPasswords = () =>
  new Map(SAMPLE_CALENDAR_SERVERS.map(({ sourceId, password }) => [sourceId, password]))

export const ownerOfServer = ({ sourceId, name, username }: SampleCalendarServer): CalendarOwner => ({
  accountId: sourceId,
  provider: 'caldav',
  owner: { name, address: username },
})

const feedOwner: CalendarOwner = {
  accountId: SAMPLE_FEED.sourceId,
  provider: 'ics',
  owner: { name: SAMPLE_FEED.name, address: '' },
}

/**
 * Enters the events without subscribing to them. `put` does not enter events of a server, so this
 * must have run before a CalDAV account can show any.
 */
export const enterServerEvents = ({ calendars }: CalendarContext): void => {
  for (const server of SAMPLE_CALENDAR_SERVERS) {
    const owner = ownerOfServer(server)
    // Joins the source id and the name in lower case: calendar "Work" of source "s1" gets
    // "s1/work". An event that names no calendar goes to the server's first one. Names that differ
    // only in case would share an id.
    const idOf = (name = server.calendars[0]?.name ?? '') => `${server.sourceId}/${name.toLowerCase()}`
    calendars.addSource(
      owner,
      server.calendars.map(calendar => ({ ...calendar, id: idOf(calendar.name) })),
    )
    for (const { title, location = '', calendar, rule, ...planned } of server.events)
      createEvent(calendars, owner, {
        ...timeOfPlanned({ ...planned, ...(rule && { rule }) }),
        title,
        location,
        rule,
        calendarId: idOf(calendar),
      })
  }
}

export const sources = (context: CalendarContext) => {
  const { store, calendars } = context
  const subscriptions = new Map<string, Source>()
  const passwords = store.of(calendarServerPasswords)

  const getSource = (sourceId: string): Source => {
    const source = subscriptions.get(sourceId)
    if (!source) throw calendarRefusal(404, 'not_found', 'This subscription was not found')
    return source
  }

  /** Checks the stored login at the subscribed server. */
  const logIn = ({ login }: Source): void => {
    // A feed has no login, so it passes without a check.
    if (!login) return
    const { server, username, password } = login
    if (username !== server.username || password !== passwords.get(server.sourceId))
      throw calendarRefusal(422, 'auth_failed', 'The username or password was refused')
  }

  // Callers must check the login first, because this resets the failures without testing it. The
  // feed is read before the subscription is stored, so an error while reading leaves the old entry
  // in place.
  const put = (source: Source) => {
    const { accountId } = source.owner
    if (!source.login) readFeed(context)
    subscriptions.set(accountId, { ...source, failures: 0, lastSuccessAt: Math.floor(Date.now() / 1000) })
    calendars.setSubscribed(accountId, true)
    return recordOf(accountId)
  }

  // Needs a stored subscription and throws 404 otherwise, which is why `put` stores the source
  // before it calls this.
  const recordOf = (sourceId: string) => {
    const source = getSource(sourceId)
    const { owner, name, host, displayUrl, login, pollIntervalS, failures, lastSuccessAt } = source
    const taskLists = login?.server.taskLists ?? []
    const list = calendars.listOf(owner)
    return {
      source_id: sourceId,
      kind: owner.provider,
      display_name: name,
      display_url: displayUrl,
      host,
      auth_kind: login ? 'basic' : 'none',
      username: login?.username,
      ...rightsOf(list.some(({ access }) => access !== 'reader')),
      poll_interval_s: pollIntervalS,
      status: failures > 0 ? 'auth_failed' : 'active',
      last_error_code: failures > 0 ? 'auth_failed' : undefined,
      last_success_at: lastSuccessAt,
      consecutive_failures: failures,
      calendars: [
        ...list.map(calendar => ({
          calendar_id: calendar.id,
          name: calendar.name,
          color: calendar.color,
          ...rightsOf(calendar.access !== 'reader'),
          enabled: calendar.isSelected,
          last_sync_status: failures > 0 ? 'failed' : 'ok',
          total_events: calendars.eventsOf(sourceId).filter(({ calendarId }) => calendarId === calendar.id)
            .length,
        })),
        ...taskLists.map(taskList => {
          // The same form as the ids of event calendars. updateSource stores its switches under
          // these ids.
          const id = `${sourceId}/${taskList.toLowerCase()}`
          // A list is shown until the user turns it off.
          const isEnabled = source.taskListEnabled[id] ?? true
          return { calendar_id: id, name: taskList, supports_events: false, enabled: isEnabled }
        }),
      ],
    }
  }

  return {
    listSources: () => [...subscriptions.keys()].map(recordOf),

    listSourceProviders: () =>
      SAMPLE_CALENDAR_SERVERS.map(server => ({
        host: server.host,
        email_domains: [server.emailDomain],
        ...providerOf(server),
      })),

    discoverSource(input: string) {
      const target = findTarget(input)
      if (target.kind === 'ics')
        return {
          kind: 'ics',
          display_url: displayUrlOf(SAMPLE_FEED.host),
          origin: SAMPLE_FEED.host,
          needs_credentials: false,
          display_name: SAMPLE_FEED.name,
          derived_from: 'address',
        }
      const { host } = target.server
      return {
        kind: 'caldav',
        url: `https://${host}/`,
        display_url: displayUrlOf(host),
        origin: host,
        needs_credentials: true,
        ...providerOf(target.server),
        derived_from: input.includes('@') ? 'email_domain' : 'address',
      }
    },

    /** Subscribes to a source. A repeated request does not add the same one twice. */
    connectSource(asked: NewSource) {
      const target = findTarget(asked.url)
      if (target.kind !== asked.kind)
        throw calendarRefusal(422, 'not_a_calendar', 'This address did not return a calendar of this kind')
      const { host, name } = target.kind === 'caldav' ? target.server : SAMPLE_FEED
      // An empty display name falls back to the name of the source. The 0 in `lastSuccessAt` is
      // never stored, because `put` sets the present time.
      const source: Source = {
        owner: target.kind === 'caldav' ? ownerOfServer(target.server) : feedOwner,
        name: asked.display_name || name,
        host,
        displayUrl: displayUrlOf(host),
        ...(target.kind === 'caldav' &&
          asked.kind === 'caldav' && {
            login: { server: target.server, username: asked.username, password: asked.password },
          }),
        taskListEnabled: {},
        pollIntervalS: DEFAULT_POLL_INTERVAL_S,
        lastSuccessAt: 0,
        failures: 0,
      }
      // Comes before `put`, so a refused login stores nothing and leaves an existing subscription
      // as it was. After a successful repeat the new entry takes the place of the old one, with
      // default interval and task lists.
      logIn(source)
      return put(source)
    },

    updateSource(sourceId: string, change: SourceChange) {
      const source = getSource(sourceId)
      const { display_name: name, poll_interval_s: pollIntervalS, color, calendar_enabled: enabled } = change
      // Fields that are missing keep their value, and so does the name if an empty one is given.
      // Switches are merged by id, so lists that the request does not name stay as they are.
      subscriptions.set(sourceId, {
        ...source,
        ...(name && { name }),
        ...(pollIntervalS && { pollIntervalS }),
        taskListEnabled: { ...source.taskListEnabled, ...enabled },
      })
      // The color goes to every calendar of the source, but the selection changes only for those
      // named in `calendar_enabled`.
      for (const calendar of calendars.listOf(source.owner))
        calendars.change(calendar, {
          ...(color && { color }),
          isSelected: enabled?.[calendar.id] ?? calendar.isSelected,
        })
      return recordOf(sourceId)
    },

    replaceSourceCredentials(sourceId: string, credentials: SourceCredentials) {
      const source = getSource(sourceId)
      // Only a feed takes an address here. A CalDAV account is refused, and so is an address that
      // leads to a server.
      if ('url' in credentials) {
        if (source.login || findTarget(credentials.url).kind !== 'ics')
          throw calendarRefusal(422, 'not_a_calendar', 'This address did not return a calendar of this kind')
        return put(source)
      }
      if (!source.login) throw calendarRefusal(422, 'invalid_request', 'A feed has no password')
      // The new fields overwrite the stored login, so a request with just a password keeps the
      // username. As the check works on this copy, a refused login changes neither the
      // subscription nor its count of failures.
      const renewed = { ...source, login: { ...source.login, ...credentials } }
      logIn(renewed)
      return put(renewed)
    },

    refreshSource(sourceId: string): void {
      const source = getSource(sourceId)
      try {
        logIn(source)
      } catch (error) {
        // Counts the failure and still passes the error on to the caller. With 2 failures before,
        // a refused login makes 3, and the next successful refresh sets 0. The time of the last
        // success stays.
        subscriptions.set(sourceId, { ...source, failures: source.failures + 1 })
        throw error
      }
      put(source)
    },

    deleteSource(sourceId: string): void {
      // Called only for its 404 when the subscription does not exist.
      getSource(sourceId)
      subscriptions.delete(sourceId)
      // The events are not removed here, so a CalDAV account that is connected again needs no new
      // entry of them.
      calendars.setSubscribed(sourceId, false)
    },
  }
}

const providerOf = ({ sourceId, name, username, passwordHelp }: SampleCalendarServer) => ({
  provider_id: sourceId,
  display_name: name,
  credential_label: 'password',
  credential_help_url: passwordHelp,
  username_hint: username.includes('@') ? 'email' : 'username',
})

const rightsOf = (canWrite: boolean) => ({
  can_edit: canWrite,
  can_create: canWrite,
  can_delete: canWrite,
  can_invite: false,
  can_reply: false,
})

/** Shows only the host of an address, because the path of a private feed is its password. */
const displayUrlOf = (host: string): string => `https://${host}/`

const readFeed = ({ calendars }: CalendarContext): void => {
  const { sourceId, name, color, text } = SAMPLE_FEED
  const known = calendars.listOf(feedOwner)
  // The known calendar is spread last, so a color or selection that the user has changed survives
  // the next reading. The values above it apply only to the first one.
  const calendar: Omit<CalendarRecord, 'accountId' | 'isPrimary'> = {
    id: sourceId,
    name,
    color,
    access: 'reader',
    isSelected: true,
    ...known.find(({ id }) => id === sourceId),
  }
  calendars.addSource(feedOwner, [calendar])
  // Clearing the calendar first makes events disappear that the feed no longer contains, and
  // prevents doubles of those that it still does.
  for (const { id } of calendars.eventsOf(sourceId)) calendars.remove(id)
  // If the text yields no events, the calendar stays empty.
  for (const record of readPublishedEvents(text) ?? []) {
    const fields = fieldsOf(record)
    const uid = record.uid ?? ''
    // The id is built from the source and the event's own uid rather than from its position in the
    // feed. The repetition rule is converted together with the time zone and start of its event.
    createEvent(calendars, feedOwner, {
      ...fields,
      uid,
      id: eventIdOf(sourceId, uid),
      calendarId: sourceId,
      rule: record.recurrence_rule && ruleFromFile(record.recurrence_rule, fields.timeZone, fields.start),
    })
  }
}
