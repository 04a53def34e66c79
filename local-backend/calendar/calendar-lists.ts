// Lists accounts and calendars, and changes their colours.

import { isValidHexColor } from '#shared/calendar/constants.ts'
import { type Answer, json, refusal } from '../answers.ts'
import { accountTroubles } from '../mail/accounts.ts'
import { OUTLOOK_CATEGORIES } from '../sample/calendars/outlook-categories.ts'
import { type CalendarContext, PLATFORMS } from './calendars.ts'
import type { CalendarOwner, CalendarRecord } from './records.ts'

type ColorChange = Readonly<{ account_id: string; color: string }>

export const calendarLists = ({ store, calendars }: CalendarContext) => {
  const listCalendars = (owner: CalendarOwner) =>
    calendars.listOf(owner).map(calendar => calendarRecord(calendar, owner))

  // One working mailbox is enough for 'connected', even beside another that needs a new login. If
  // none works, the status tells whether there is a mailbox to reconnect or none at all.
  const connectionOf = (provider: 'gmail' | 'outlook') => {
    const open = calendars.mailboxes.filter(mailbox => mailbox.provider === provider)
    const troubles = open.map(({ accountId }) => store.of(accountTroubles).get(accountId))
    // A mailbox without an entry of troubles counts as working, as both tests then negate
    // `undefined`. For an empty list `some` is false, so a provider without mailboxes is not
    // connected.
    const isConnected = troubles.some(trouble => !trouble?.needsReauth && !trouble?.isTenantBlocked)
    return {
      connected: isConnected,
      connection_status: isConnected ? 'connected' : open.length > 0 ? 'needs_reconnect' : 'not_connected',
      blocked_by_org_policy: !isConnected && troubles.some(trouble => trouble?.isTenantBlocked),
    }
  }

  return {
    readConnections: () => ({ google: connectionOf('gmail'), outlook: connectionOf('outlook') }),

    // The first mailbox is both the primary and the default account, so the order of
    // `calendars.mailboxes` matters here. Without mailboxes the default is `null`.
    listCalendarAccounts: () => ({
      accounts: calendars.mailboxes.map((mailbox, index) => ({
        id: mailbox.accountId,
        platform: PLATFORMS[mailbox.provider],
        email: mailbox.owner.address,
        display_name: mailbox.owner.name,
        is_primary: index === 0,
        calendars: listCalendars(mailbox),
        color_write_capability: { status: 'ok' },
        event_color_capability: { status: 'ok' },
        out_of_office: mailbox.provider === 'gmail' ? 'full' : 'no_decline',
      })),
      default_account_id: calendars.mailboxes[0]?.accountId ?? null,
      sources_connected: calendars.owners.length > calendars.mailboxes.length,
    }),

    listCalendars: () => calendars.owners.flatMap(listCalendars),

    listOutlookCategories: (address: string) => {
      // The result is not used, and the categories do not depend on the address.
      calendars.mailboxAt('outlook', address)
      return OUTLOOK_CATEGORIES
    },

    /** Recolours a calendar. Unlike all other answers, this one has a word as its status. */
    recolorCalendar(calendarId: string, { account_id: accountId, color }: ColorChange): Answer {
      // Each outcome of this method goes out with HTTP status 200, so a client has to read the
      // body to learn of a failure.
      if (!isValidHexColor(color)) return refusal(200, 'invalid_color', 'This is no colour')
      const mailbox = calendars.mailboxes.find(candidate => candidate.accountId === accountId)
      // An unknown account leaves `calendar` undefined too, so it gets the same answer as an
      // unknown calendar.
      const calendar = mailbox && calendars.findCalendar(mailbox, calendarId)
      if (!calendar) return json({ status: 'not_found', message: 'There is no such calendar' })
      // Has to come before the change, as nothing after this line asks about access.
      if (calendar.access === 'reader')
        return json({ status: 'forbidden', message: 'This calendar can only be read' })
      calendars.change(calendar, { color })
      return json({ status: 'ok', data: { color } })
    },
  }
}

/**
 * Derives the rights from the access: whoever is not a 'reader' can write, and `is_owner` means
 * just that, while `is_actually_owned` asks for 'owner'. The primary calendar of an owner, for
 * example, has `can_edit` true but `can_delete` false.
 */
const calendarRecord = (calendar: CalendarRecord, { provider }: CalendarOwner) => {
  const { access, isPrimary, isSelected } = calendar
  const isSubscription = provider === 'caldav' || provider === 'ics'
  const canWrite = access !== 'reader'
  return {
    id: calendar.id,
    account_id: calendar.accountId,
    name: calendar.name,
    color: calendar.color,
    platform: PLATFORMS[provider],
    is_primary: isPrimary,
    is_owner: canWrite,
    is_actually_owned: access === 'owner',
    // Providers have a selection of their own. For a subscription there is only ours.
    ...(isSubscription ? { is_visible: isSelected } : { is_selected: isSelected }),
    enumeration_status: 'provider',
    can_edit: canWrite,
    can_create: canWrite,
    can_delete: access === 'owner' && !isPrimary,
    can_invite: canWrite,
    can_reply: isPrimary,
    ...(provider === 'gmail' && { access_role: access }),
  }
}
