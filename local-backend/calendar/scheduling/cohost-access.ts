import type { UserStore } from '../../store/user-store.ts'
import { calendarRefusal } from '../calendar-refusal.ts'

/**
 * Whether the user can have co-hosts, whose calendars count too. Otherwise further hosts can only accept or
 * decline.
 */
export const cohostAccess = (): { isEnabled: boolean } => ({ isEnabled: true })

export const requireCohostAccess = (store: UserStore): void => {
  if (!store.of(cohostAccess).isEnabled)
    throw calendarRefusal(403, 'scheduling_cohost_v2_disabled', 'Co-hosts are switched off')
}
