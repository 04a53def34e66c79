// Lists and changes the user's booking links and their weekly hours.

import { randomUUID } from 'node:crypto'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import { calendarRefusal } from '../calendar-refusal.ts'
import { cohostAccess } from './cohost-access.ts'
import type { HostRow, Link, LinkChanges, Schedule, ScheduleChanges, SchedulingContext } from './records.ts'

/**
 * The same object serves five days of each new schedule. Replace it when hours change, because
 * editing it in place would change the other days too.
 */
const WORKDAY = { enabled: true, windows: [{ start_time: '09:00', end_time: '17:00' }] }
const DAY_OFF = { enabled: false, windows: [] }

/**
 * Defaults for whatever the caller of `createLink` leaves out. The empty lists are shared between
 * new links, so code must replace them and not push to them.
 */
const NEW_LINK: Omit<Link, 'id' | 'createdAt' | 'name' | 'slug'> = {
  assignment_mode: 'single',
  availability_mode: 'shared',
  description: null,
  duration_minutes: 30,
  color: null,
  timezone: null,
  calendar_id: null,
  status: 'active',
  location: { type: 'video', value: null },
  buffer_before_minutes: 0,
  buffer_after_minutes: 0,
  min_notice_hours: 4,
  max_bookings_per_day: null,
  scheduling_window_type: 'rolling_days',
  scheduling_window_days: 60,
  scheduling_window_start: null,
  scheduling_window_end: null,
  start_time_increment_minutes: 15,
  custom_questions: [],
  confirmation_message: null,
  is_secret: false,
  video_provider: 'auto',
  add_video_conference: true,
  availability_schedule_id: null,
  cohosts: [],
}

/**
 * `changes` comes last and replaces whole fields. Passing `weekly_hours` with Monday alone would
 * therefore drop the other days. For `busy_account_ids`, `null` is the default, while an empty
 * list means that no calendar counts.
 */
export const newSchedule = (changes: ScheduleChanges): Schedule => ({
  id: randomUUID(),
  name: 'Working hours',
  timezone: systemTimeZone(),
  is_default: false,
  weekly_hours: {
    monday: WORKDAY,
    tuesday: WORKDAY,
    wednesday: WORKDAY,
    thursday: WORKDAY,
    friday: WORKDAY,
    saturday: DAY_OFF,
    sunday: DAY_OFF,
  },
  date_overrides: [],
  busy_account_ids: null,
  ...changes,
})

/**
 * Splitting accents from their letters and removing them has to come before the replacement, or
 * "é" would turn into a hyphen. "Café & Tea" becomes "cafe & tea" and then "cafe-tea". Each run of
 * other characters gives one hyphen, so trimming a single one at either end is enough. Words
 * without Latin letters or digits give an empty result, which callers must handle.
 */
export const slugOf = (words: string): string =>
  words
    .normalize('NFKD')
    .toLowerCase()
    .replace(/\p{Mark}/gu, '')
    .replace(/[^a-z\d]+/g, '-')
    .replace(/^-|-$/g, '')

export const notFound = () => calendarRefusal(404, 'scheduling_not_found', 'There is no such booking link')

export const getLink = ({ links }: SchedulingContext, id: string): Link => {
  const link = links.get(id)
  if (!link) throw notFound()
  return link
}

/** The part of a booking address that names the user. */
export const handleOf = ({ store }: Pick<SchedulingContext, 'store'>): string => slugOf(store.user.name)

/** Finds the mailbox whose calendar gets the bookings. A link names an account or one of its calendars. */
export const mailboxOf = ({ calendars }: SchedulingContext, { calendar_id: id }: Link) =>
  calendars.mailboxes.find(
    mailbox => id && (mailbox.accountId === id || calendars.findCalendar(mailbox, id)),
  ) ?? calendars.mailboxes[0]

/**
 * The owner is not stored with the link. Their row is built at each call from the profile, the
 * mailbox and the link, so a new name or mailbox shows at once. It comes first and always counts
 * as accepted and joined.
 */
export const hostsOf = (context: SchedulingContext, link: Link): readonly HostRow[] => {
  const { user } = context.store
  const mailbox = mailboxOf(context, link)
  const owner: HostRow = {
    dorov_id: user.id,
    calendar_id: link.calendar_id ?? (mailbox && context.calendars.listOf(mailbox)[0]?.id) ?? '',
    display_name: user.name,
    role: 'required',
    status: 'accepted',
    invited_at: link.createdAt,
    responded_at: link.createdAt,
    host_key: `owner-${link.id}`,
    invited_email: mailbox?.owner.address ?? user.email,
    cohost_status: 'joined',
    check_availability: true,
    shares_availability: true,
    relationship: 'owner',
    availability_schedule_id: link.availability_schedule_id,
  }
  return [owner, ...link.cohosts]
}

/**
 * Tells the user why free times may be wrong. Hosts whose calendar is not checked are left out, as
 * it does not affect the times. An address for which no calendar is found counts as having no
 * access.
 */
const problemsOf = (context: SchedulingContext, link: Link) => {
  const unreadable = link.cohosts.filter(
    host => host.check_availability && (context.calendarOf(host.invited_email)?.access ?? 'none') === 'none',
  )
  return [
    ...(mailboxOf(context, link) ? [] : [{ code: 'owner_no_calendar' }]),
    ...unreadable.map(({ host_key }) => ({ code: 'host_calendar_unreadable', host_key })),
  ]
}

/**
 * Replaces the stored `cohosts` with the full list of hosts including the owner, and leaves out
 * `createdAt`. With co-hosts switched off, the hosts have fewer fields and `problems` is absent.
 */
const linkRecord = (context: SchedulingContext, link: Link) => {
  const { createdAt: _, cohosts: __, ...fields } = link
  const hosts = hostsOf(context, link)
  if (!context.store.of(cohostAccess).isEnabled) return { ...fields, hosts: hosts.map(toOlderHost) }
  return { ...fields, hosts, problems: problemsOf(context, link) }
}

/** Reduces a host to the fields that older servers send, which have no co-hosts. */
const toOlderHost = (row: HostRow) => {
  const { dorov_id, calendar_id, display_name, role, status, invited_at, responded_at } = row
  return { dorov_id, calendar_id, display_name, role, status, invited_at, responded_at }
}

/** The user's own links, and the hours at which they can be booked. */
export const links = (context: SchedulingContext) => {
  const { store, links, schedules } = context

  // Shared by creating and changing, and given the complete link. Both checks run before the
  // write, so a refused change leaves the stored link as it was.
  const saveLink = (link: Link) => {
    // Links that are not active keep their address reserved too. The link itself is left out, or
    // saving it without a new slug would fail.
    const isTaken = [...links.values()].some(({ id, slug }) => id !== link.id && slug === link.slug)
    if (isTaken) throw calendarRefusal(409, 'scheduling_conflict', 'Another link has this address')
    if (link.assignment_mode === 'single' && link.cohosts.length > 0)
      throw calendarRefusal(409, 'scheduling_hosts_present', 'Remove the other hosts first')
    links.set(link.id, link)
    return linkRecord(context, link)
  }

  const saveSchedule = (schedule: Schedule): Schedule => {
    // At most one schedule is the default. The flag is cleared on all of them first and the new
    // one stored afterwards. In the other order the loop would clear the new default as well.
    if (schedule.is_default)
      for (const other of schedules.values()) schedules.set(other.id, { ...other, is_default: false })
    schedules.set(schedule.id, schedule)
    return schedule
  }

  const getSchedule = (id: string): Schedule => {
    const schedule = schedules.get(id)
    if (!schedule) throw calendarRefusal(404, 'scheduling_not_found', 'There is no such schedule')
    return schedule
  }

  return {
    listLinks: () => [...links.values()].map(link => linkRecord(context, link)),
    // Returns the stored link and not the record for clients, or undefined if the slug is unknown
    // or its link is not active.
    findActiveLink: (slug: string) =>
      [...links.values()].find(link => link.slug === slug && link.status === 'active'),
    readLink: (id: string) => linkRecord(context, getLink(context, id)),

    createLink({ name = 'Meeting', ...fields }: LinkChanges) {
      // Made before the slug, because its first eight characters serve as the address when the
      // name yields none.
      const id = randomUUID()
      // A name like "見学" leaves no letters for the address.
      const slug = fields.slug ?? (slugOf(name) || id.slice(0, 8))
      // The order matters: the caller's fields override the defaults, and the computed name, slug,
      // id and creation time override both.
      return saveLink({ ...NEW_LINK, ...fields, name, slug, id, createdAt: new Date().toISOString() })
    },

    changeLink(id: string, changes: LinkChanges) {
      const link = getLink(context, id)
      // With co-hosts switched off, a link cannot be activated while a required host has not
      // answered. Optional hosts do not hold it back, and neither do changes that leave the status
      // alone.
      const isAwaited = link.cohosts.some(({ role, status }) => role === 'required' && status === 'pending')
      if (changes.status === 'active' && isAwaited && !store.of(cohostAccess).isEnabled)
        throw calendarRefusal(409, 'scheduling_consent_not_ready', 'Somebody has not agreed yet')
      // The checks in `saveLink` see the merged link. Setting "single" on a link that still has
      // co-hosts is therefore refused.
      return saveLink({ ...link, ...changes })
    },

    deleteLink(id: string): void {
      if (!links.delete(id)) throw notFound()
    },

    listSchedules: () => [...schedules.values()],
    createSchedule: (fields: ScheduleChanges) => saveSchedule(newSchedule(fields)),
    changeSchedule: (id: string, changes: ScheduleChanges) =>
      saveSchedule({ ...getSchedule(id), ...changes }),

    deleteSchedule(id: string): void {
      // An unknown id already ends here with a 404. Refusing to delete the default keeps a
      // fallback for links that name no schedule.
      const { is_default: isDefault } = getSchedule(id)
      if (isDefault)
        throw calendarRefusal(409, 'scheduling_conflict', 'The default schedule cannot be deleted')
      // Links that used the schedule are set back to `null`, so none of the user's own links
      // points to a schedule that is gone.
      schedules.delete(id)
      for (const link of links.values())
        if (link.availability_schedule_id === id)
          links.set(link.id, { ...link, availability_schedule_id: null })
    },

    readLinkInfo() {
      const handle = handleOf(context)
      // Secret links are included and marked by `is_secret`, so the reader of this list has to
      // decide whether to show them.
      const active = [...links.values()].filter(({ status }) => status === 'active')
      return {
        url_identifier: handle,
        dorov_id: store.user.id,
        links: active.map(({ id, name, slug, duration_minutes, color, is_secret }) => ({
          event_type_id: id,
          name,
          slug,
          duration_minutes,
          color,
          is_secret,
          scheduling_url: `/scheduling/${handle}/${slug}`,
        })),
      }
    },

    /**
     * Lists the services for online meetings: only the provider's own, because others would have to be
     * connected first.
     */
    listVideoProviders(calendarId = '') {
      // `mailboxOf` looks at nothing but `calendar_id`, so the defaults with that id are enough.
      // An id that matches no mailbox leads to the first one, whose provider then decides between
      // "teams" and "meet".
      const mailbox = mailboxOf(context, { ...NEW_LINK, calendar_id: calendarId } as Link)
      const isOutlook = mailbox?.provider === 'outlook'
      return [
        { id: 'auto', available: true },
        { id: 'teams', available: isOutlook, requires_connection: !isOutlook },
        { id: 'meet', available: !isOutlook, requires_connection: isOutlook },
        { id: 'zoom', available: false, requires_connection: true },
        { id: 'none', available: true },
      ]
    },
  }
}
