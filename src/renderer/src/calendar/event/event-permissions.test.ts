/*
 * Checks the three resolvers that decide what a user may do with an event: its permissions, the
 * user's role and the editable parts of a series. Each has a table of cases that start from the
 * shared example event and override a few fields. Permissions are compared as one line of words,
 * so a right granted by mistake fails a case just as a missing one does.
 */
import { expect, test } from 'vitest'
import type { CalendarEvent, EventCapabilities, RecurringScope } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { resolveEditScopes, resolveEventPermissions, resolveEventRole } from './event-permissions.ts'

const ANNA = 'anna@example.com'
const BEN = 'ben@example.com'
const guests = [{ email: BEN, optional: false }]

/** Summarises the permissions in one line, such as "edit delete:personal recolor". */
const allowed = (event: CalendarEvent | null): string => {
  // The delete mode is printed only when deleting is allowed. Rights that are false and a null
  // reason leave no word, so a fully denied event without a reason gives an empty line.
  const permissions = resolveEventPermissions(event)
  const { deletePlan } = permissions
  const words = [
    permissions.canEdit && 'edit',
    permissions.canDelete && `delete:${deletePlan.mode}${deletePlan.canNotifyAttendees ? '+notify' : ''}`,
    permissions.canRecolor && 'recolor',
    permissions.canRsvp && 'answer',
    permissions.canProposeNewTime && 'propose',
    permissions.canCancelForAll && 'cancel',
    permissions.fromServerCapabilities && '(server)',
    permissions.readOnlyReason,
  ]
  return words.filter(Boolean).join(' ')
}

/**
 * The organiser role is only a default: passing any fields, even `{}`, drops it. The out-of-office
 * case relies on this to take its role from the capabilities alone.
 */
const byCapabilities = (
  capabilities: EventCapabilities,
  fields: Partial<CalendarEvent> = { role: 'organizer' },
): CalendarEvent => exampleEvent({ ...fields, capabilities })

const OWN = 'edit delete:personal recolor'

// Cancelled, read-only and feed events are settled before any capability is looked at, so
// `canEdit: true` changes nothing there. A single stated delete flag replaces the role's default:
// `canDeletePersonal: false` leaves "edit recolor" without "delete". In the last row the stated
// role beats "invitee", but a role and a reason are not permission flags, so "(server)" is
// missing.
test.each<[what: string, event: CalendarEvent | null, allowed: string]>([
  ['no event', null, ''],
  ['an own event', exampleEvent(), OWN],
  ['an invitation', exampleEvent({ role: 'invitee' }), 'answer propose'],
  ['a cancelled one', byCapabilities({ canEdit: true }, { status: 'cancelled' }), 'cancelled'],
  ['a cancelled one that is read-only', exampleEvent({ status: 'cancelled', readOnly: true }), 'cancelled'],
  ["a colleague's", exampleEvent({ readOnly: true }), ''],
  [
    'a read-only one with a reason',
    byCapabilities({ readOnlyReason: 'unknown_identity', canEdit: true }, { readOnly: true }),
    'unknown_identity',
  ],
  ['one of a feed', byCapabilities({ canEdit: true }, { source: 'ics' }), 'read_only_calendar'],
  ['CalDAV, nothing granted', exampleEvent({ source: 'caldav' }), 'read_only_calendar'],
  [
    'CalDAV, refused for a reason',
    byCapabilities({ canEdit: false, readOnlyReason: 'not_organizer' }, { source: 'caldav' }),
    '(server) not_organizer',
  ],
  ['CalDAV, an answer', byCapabilities({ canRsvp: true }, { source: 'caldav' }), 'answer (server)'],
  [
    'CalDAV, all that it can grant',
    byCapabilities(
      { canEdit: true, canDeletePersonal: true, canRecolor: true, canProposeNewTime: true },
      { source: 'caldav' },
    ),
    'edit delete:personal (server)',
  ],
  [
    'declined by an out-of-office block',
    byCapabilities({ role: 'invitee', canRsvp: true }, {}),
    'answer propose (server)',
  ],
  [
    'an own meeting',
    byCapabilities({ canCancelForAll: true }),
    'edit delete:cancel-for-all+notify recolor cancel (server)',
  ],
  [
    'an own meeting of Outlook',
    byCapabilities({ canCancelForAll: true }, { role: 'organizer', source: 'outlook' }),
    'edit delete:cancel-for-all recolor cancel (server)',
  ],
  [
    'an invitation that can go',
    byCapabilities({ canRemoveFromMyCalendar: true }, { role: 'invitee' }),
    'delete:remove-from-mine answer propose (server)',
  ],
  [
    'an invitation with a colour of its own',
    byCapabilities({ canRecolor: true }, { role: 'invitee' }),
    'recolor answer propose (server)',
  ],
  ['no editing, so no deleting', byCapabilities({ canEdit: false }), '(server)'],
  [
    'deleting without editing',
    byCapabilities({ canEdit: false, canDeletePersonal: true }),
    'delete:personal (server)',
  ],
  ['no deleting', byCapabilities({ canDeletePersonal: false }), 'edit recolor (server)'],
  [
    'only a role and a reason',
    byCapabilities({ role: 'organizer', readOnlyReason: 'not_organizer' }, { role: 'invitee' }),
    OWN,
  ],
])('%s', (_what, event, expected) => {
  expect(allowed(event)).toBe(expected)
})

// The rows follow the order of the fallbacks: a stated role, then isOrganizer with or without
// guests, then the two addresses. The upper-case address with a leading space must still match the
// account. With just one side known, the role is "unknown" if there is an organiser or a guest,
// otherwise "personal".
test.each<[role: string, fields: Partial<CalendarEvent>]>([
  ['invitee', { role: 'invitee', isOrganizer: true }],
  ['organizer', { isOrganizer: true, attendees: guests }],
  ['personal', { isOrganizer: true }],
  ['organizer', { isOrganizer: false, organizerEmail: ` ${ANNA.toUpperCase()}`, accountEmail: ANNA }],
  ['invitee', { organizerEmail: BEN, accountEmail: ANNA }],
  ['personal', { accountEmail: ANNA }],
  ['unknown', { organizerEmail: BEN }],
  ['unknown', { accountEmail: ANNA, attendees: guests }],
])('the user is "%s" for %o', (role, fields) => {
  expect(resolveEventRole(exampleEvent(fields))).toBe(role)
})

// The result takes the order of RECURRING_SCOPES and has no repeats, so "all, single, all" becomes
// "single all". Outlook never offers "following"; when that was the only one stated, it falls back
// to "single all". An empty list means no limit for Google and Outlook, but nothing at all for
// CalDAV.
test.each<[source: CalendarEvent['source'], stated: readonly RecurringScope[] | undefined, offered: string]>([
  ['google', undefined, 'single following all'],
  ['google', ['all', 'single', 'all'], 'single all'],
  ['outlook', undefined, 'single all'],
  ['outlook', ['following'], 'single all'],
  ['outlook', ['following', 'all'], 'all'],
  ['caldav', [], ''],
  ['caldav', ['following'], 'following'],
  ['ics', ['all'], ''],
])('a series of %s that supports %j offers "%s"', (source, stated, offered) => {
  expect(resolveEditScopes(source, stated).join(' ')).toBe(offered)
})
