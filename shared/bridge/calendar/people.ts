import type {
  AttendeeFreeBusyParams,
  AttendeeFreeBusyResult,
  ColleagueEventsParams,
  ColleagueEventsResult,
  ShareCalendarParams,
  SharingAccount,
  SharingMutationResult,
  SharingPermissionChange,
  SharingPermissionList,
} from '#shared/types/calendar-accounts.ts'
import { operation } from '../table.ts'

/** Who may see the user's calendar, and what the user may see of others. */
export const peopleOperations = {
  listSharingPermissions: operation<[account?: SharingAccount], SharingPermissionList>(),
  shareCalendar: operation<[share: ShareCalendarParams], SharingMutationResult>(),
  updateSharingPermission: operation<[change: SharingPermissionChange], SharingMutationResult>(),
  revokeSharingPermission: operation<
    [permission: SharingAccount & Readonly<{ permissionId: string }>],
    true
  >(),
  colleagueEvents: operation<[request: ColleagueEventsParams], ColleagueEventsResult>(),
  attendeeFreeBusy: operation<[request: AttendeeFreeBusyParams], AttendeeFreeBusyResult>(),
} as const
