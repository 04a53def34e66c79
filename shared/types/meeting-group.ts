/** The group chat of a meeting, or the place where one can be created. */
export type MeetingGroup = Readonly<{
  /** Whether the user has a chat server. */
  available: boolean
  /** The server that has the group, or would have it. */
  serverId?: string
  workspaceSlug?: string
  /** Absent while there is no group. */
  channelId?: string
  created?: boolean
  /** Number of people in the meeting; `addedCount` of them are in the group. */
  attendeeCount?: number
  addedCount?: number
  /** Addresses of people who are not in the group. */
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
