// The group chat of a meeting, in the chat product of the same maker. A window's root provides the port; without one no
// event offers a group chat.

import { type InjectionKey, inject } from 'vue'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { GroupInviteOutcome, GroupMeeting, MeetingGroup } from '#shared/types/meeting-group.ts'

/** None of these rejects. */
export type MeetingGroupPort = Readonly<{
  dezarudCalendarGroup(icalUid: string): Promise<IpcResult<MeetingGroup>>
  dezarudCalendarGroupCreate(
    request: Readonly<{ serverId: string; event: GroupMeeting }>,
  ): Promise<IpcResult<MeetingGroup>>
  /** In the system's browser. */
  dezarudCalendarGroupOpen(
    request: Readonly<{ serverId: string; icalUid: string }>,
  ): Promise<IpcResult<unknown>>
  dezarudCalendarGroupInvite(
    request: Readonly<{ serverId: string; channelId: string; emails: readonly string[] }>,
  ): Promise<IpcResult<GroupInviteOutcome>>
}>

export const MEETING_GROUP_PORT_KEY: InjectionKey<MeetingGroupPort> = Symbol('meetingGroupPort')

export const useMeetingGroupPort = (): MeetingGroupPort | null => inject(MEETING_GROUP_PORT_KEY, null)
