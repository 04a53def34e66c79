import type { UserStore } from '../../store/user-store.ts'
import { calendarRefusal } from '../calendar-refusal.ts'

/** Without it, further hosts can only be invited the older way: they accept or decline, and lend no calendar. */
export const cohostAccess = (): { isEnabled: boolean } => ({ isEnabled: true })

export const requireCohostAccess = (store: UserStore): void => {
  if (!store.of(cohostAccess).isEnabled)
    throw calendarRefusal(403, 'scheduling_cohost_v2_disabled', 'Co-hosts are switched off')
}
