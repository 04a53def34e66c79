/** The group chat of a meeting, or where one can be made. */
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
