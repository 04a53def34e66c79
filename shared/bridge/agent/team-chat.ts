import type { DezarudDirectorySnapshot, DezarudMember, DezarudSelection } from '#shared/types/dezarud.ts'
import type { GroupInviteOutcome, GroupMeeting, MeetingGroup } from '#shared/types/meeting-group.ts'
import { operation } from '../table.ts'

/** People and agents to whom the user can write in the team chat. */
export const teamDirectoryOperations = {
  /** Reads from the device, without a request. */
  dezarudAgentsCached: operation<[], DezarudDirectorySnapshot>(),
  /** Asks the server, which takes seconds. */
  dezarudAgents: operation<[], DezarudDirectorySnapshot>(),
  /** Returns at most 25 people. */
  dezarudMemberSearch: operation<
    [search: Readonly<{ serverId: string; query: string; limit?: number }>],
    readonly DezarudMember[]
  >(),
  /** Adds the id of the channel to post to, and creates the channel if need be. */
  dezarudResolve: operation<[selection: DezarudSelection], DezarudSelection>(),
} as const

/** The group chat of a meeting, for internal users. */
export const meetingGroupOperations = {
  dezarudCalendarGroup: operation<[icalUid: string], MeetingGroup>(),
  dezarudCalendarGroupCreate: operation<
    [request: Readonly<{ serverId: string; event: GroupMeeting }>],
    MeetingGroup
  >(),
  /** Opens the chat in the system's browser. */
  dezarudCalendarGroupOpen: operation<[request: Readonly<{ serverId: string; icalUid: string }>], true>(),
  dezarudCalendarGroupInvite: operation<
    [request: Readonly<{ serverId: string; channelId: string; emails: readonly string[] }>],
    GroupInviteOutcome
  >(),
} as const
