import { selfIdentityAddresses } from '#shared/mail/identities.ts'
import type { useCalendar } from '../../store/use-calendar.ts'

type Calendar = ReturnType<typeof useCalendar>

/** The colours of the user's calendars, so that colleagues get different ones. */
export const ownCalendarColors = ({
  providerCalendars,
}: Pick<Calendar, 'providerCalendars'>): readonly string[] => [
  ...new Set(providerCalendars.flatMap(({ color }) => color ?? [])),
]

/** The user's own addresses, which are not suggested as colleagues. */
export const ownAddresses = ({ knownAccounts }: Pick<Calendar, 'knownAccounts'>): readonly string[] =>
  knownAccounts.flatMap(selfIdentityAddresses)
