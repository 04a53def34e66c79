// The group chat of a meeting, in the chat product of the same maker. A window's root provides the port; without one no
// event offers a group chat.

import { type InjectionKey, inject } from 'vue'
import type { IpcResult } from '#shared/types/ipc-result.ts'

export type MeetingGroup = Readonly<{
  /** The user has a chat server. */
  available: boolean
  /** Which holds the group, or would hold it. */
  serverId?: string
  workspaceSlug?: string
  /** Absent while there is no group. */
  channelId?: string
  created?: boolean
  /** The people of the meeting, and how many of them are in the group. */
  attendeeCount?: number
  addedCount?: number
  /** Addresses of those who are not. */
  unresolvedAttendees?: readonly string[]
}>

export type GroupMeeting = Readonly<{
  icalUid: string
  eventId: string
  source: string
  accountId: string | undefined
  title: string
  startTime: string
  endTime: string
  organizerEmail: string | undefined
  attendeeEmails: readonly string[]
}>

export type GroupInviteOutcome = Readonly<{
  invited: readonly string[]
  failed: readonly Readonly<{
    email: string
    reason: 'rate_limited' | 'cooldown' | 'org_boundary' | 'invalid' | 'failed'
  }>[]
}>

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
