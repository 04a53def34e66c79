import type { DezarudDirectorySnapshot, DezarudMember, DezarudSelection } from '#shared/types/dezarud.ts'
import type { GroupInviteOutcome, GroupMeeting, MeetingGroup } from '#shared/types/meeting-group.ts'
import { operation } from '../table.ts'

/** Whom the user can write to in the team chat. */
export const teamDirectoryOperations = {
  /** From the device, without a request. */
  dezarudAgentsCached: operation<[], DezarudDirectorySnapshot>(),
  /** Takes seconds. */
  dezarudAgents: operation<[], DezarudDirectorySnapshot>(),
  /** At most 25. */
  dezarudMemberSearch: operation<
    [search: Readonly<{ serverId: string; query: string; limit?: number }>],
    readonly DezarudMember[]
  >(),
  /** Adds the id of the channel to post to, which is made if need be. */
  dezarudResolve: operation<[selection: DezarudSelection], DezarudSelection>(),
} as const

/** The group chat of a meeting. For internal users. */
export const meetingGroupOperations = {
  dezarudCalendarGroup: operation<[icalUid: string], MeetingGroup>(),
  dezarudCalendarGroupCreate: operation<
    [request: Readonly<{ serverId: string; event: GroupMeeting }>],
    MeetingGroup
  >(),
  /** In the system's browser. */
  dezarudCalendarGroupOpen: operation<[request: Readonly<{ serverId: string; icalUid: string }>], true>(),
  dezarudCalendarGroupInvite: operation<
    [request: Readonly<{ serverId: string; channelId: string; emails: readonly string[] }>],
    GroupInviteOutcome
  >(),
} as const
