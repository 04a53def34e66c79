import { selfIdentityAddresses } from '#shared/mail/identities.ts'
import type { useCalendar } from '../../store/use-calendar.ts'

type Calendar = ReturnType<typeof useCalendar>

/** Colleagues get colours that stand apart from these. */
export const ownCalendarColors = ({
  providerCalendars,
}: Pick<Calendar, 'providerCalendars'>): readonly string[] => [
  ...new Set(providerCalendars.flatMap(({ color }) => color ?? [])),
]

/** Nobody looks for themselves among their colleagues. */
export const ownAddresses = ({ knownAccounts }: Pick<Calendar, 'knownAccounts'>): readonly string[] =>
  knownAccounts.flatMap(selfIdentityAddresses)
