// What an owner of another organisation gets to see: the busy times of these calendars.

import type { SchedulingSchedule } from '#shared/types/scheduling.ts'
import { isChecked, isSameMailbox } from '../availability/mailbox-choice.ts'

type Calendar = Readonly<{ id: string; displayEmail: string }>

/** `scheduleId` is empty for the default schedule. The calendar of the invited address always counts. */
export const sharedCalendars = <Row extends Calendar>(
  calendars: readonly Row[],
  schedules: readonly Pick<SchedulingSchedule, 'id' | 'isDefault' | 'busyAccountIds'>[],
  scheduleId: string,
  invitedEmail: string,
): Readonly<{ shared: readonly Row[]; isLimited: boolean }> => {
  const schedule = schedules.find(({ id, isDefault }) => (scheduleId ? id === scheduleId : isDefault))
  const counted = schedule?.busyAccountIds ?? null
  const shared = calendars.filter(
    ({ id, displayEmail }) => isChecked(counted, id) || isSameMailbox(displayEmail, invitedEmail),
  )
  return { shared, isLimited: counted !== null }
}
