// Creates the group chats of meetings, and decides who may let a team's agents run conversations. Both features are for
// internal users.

import { dezarudChannelPath } from '#main/agent/workspace/channel-path.ts'
import type { DezarudService } from '#main/agent/workspace/dezarud-service.ts'
import type { EnvProvider } from '#main/foundation/env-provider.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { UserInfoService } from '#main/session/profile/user-profile.ts'
import type { Shell } from '#platform/system/shell.ts'
import { MEETING_GROUP_GUESTS_MAX, MEETING_GROUP_TITLE_MAX } from '#shared/calendar/meeting-group-limits.ts'
import { resolveDogfoodPref } from '#shared/config/preference-keys.ts'
import { isRecord, recordOf } from '#shared/outside-values.ts'
import { filledText } from '#shared/read-fields.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'
import type { GroupMeeting } from '#shared/types/meeting-group.ts'
import { isPlainText, isPlainTextList } from '../checked-texts.ts'
import { isDezarudAgentEnabled, isDogfoodUser } from '../gates.ts'
import { answerAgent } from './answer-agent.ts'

/**
 * Both feature checks hand this to isDogfoodUser, so neither of them reads the profile itself.
 */
type UserServices = Readonly<{ userInfo: Pick<UserInfoService, 'getUserCenterInfo' | 'refresh'> }>

export type DezarudAgentServices = UserServices &
  Readonly<{
    config: Pick<UserConfigStore, 'getDogfoodPrefs'>
    dezarudService: Pick<DezarudService, 'workspaceSnapshot'>
  }>

export type MeetingGroupServices = UserServices &
  Readonly<{
    config: Pick<UserConfigStore, 'getCalendarDezarudGroupChatEnabled'>
    environment: Pick<EnvProvider, 'getURL'>
    shell: Pick<Shell, 'openAddress'>
    dezarudService: Pick<
      DezarudService,
      'getCalendarGroup' | 'createCalendarGroup' | 'inviteCalendarGroupAttendees'
    >
  }>

/**
 * Both fields may be missing, as for a conversation that has not begun. The exception for running
 * conversations needs the two together.
 */
type Conversation = Readonly<{ projectId?: string; dezarudTarget?: DezarudTarget }>

/**
 * Server and channel ids share this limit. The UID of a meeting may be eight times as long, 1024
 * against 128.
 */
const MAXIMUM_ID_LENGTH = 128
const MAXIMUM_UID_LENGTH = 1024
/**
 * The same limits hold for the attendees given at creation and for later invitations, so a list
 * that passes here at one step also passes at the other.
 */
const ADDRESSES = { maximumCount: MEETING_GROUP_GUESTS_MAX, maximumLength: 320 } as const

/** Throws for users who may not use these agents. A conversation that already runs with one of them may go on. */
export const requireDezarudAgentFeature = async (
  { userInfo, config, dezarudService }: DezarudAgentServices,
  { projectId, dezarudTarget }: Conversation = {},
): Promise<void> => {
  // The preference alone admits nobody: it is weighed together with whether the user is internal.
  const isWanted = resolveDogfoodPref(config.getDogfoodPrefs(), 'vedovud-dezarud-agent-enabled')
  // A user with the feature returns here, so the workspace is asked only for users who would
  // otherwise be refused.
  if (isDezarudAgentEnabled(await isDogfoodUser(userInfo), isWanted)) return
  if (projectId && dezarudTarget) {
    // If this lookup fails, its error reaches the caller and the conversation is refused as well.
    const { inbox_id: inboxId } = await dezarudService.workspaceSnapshot(dezarudTarget, projectId)
    // A filled inbox id is the proof that the conversation already runs. Without one, control
    // falls through to the error below.
    if (filledText(inboxId)) return
  }
  throw new Error('Dezarud Agent preview is not enabled for this account')
}

export const meetingGroupHandlers = (services: MeetingGroupServices) => {
  const { userInfo, config, dezarudService, environment, shell } = services

  // The preference is read after the user lookup has ended, so a change made in the meantime still
  // counts. If the user is not internal, it is not read.
  const requireFeature = async (): Promise<void> => {
    if (!(await isDogfoodUser(userInfo)) || !config.getCalendarDezarudGroupChatEnabled())
      throw new Error('calendar_group_not_enabled')
  }

  return answerAgent(
    {
      async dezarudCalendarGroup(_window, icalUid) {
        if (!isPlainText(icalUid, MAXIMUM_UID_LENGTH)) throw new Error('invalid_args')
        return dezarudService.getCalendarGroup(icalUid)
      },

      async dezarudCalendarGroupCreate(_window, given) {
        // Both values are still of unknown type here. The checks below narrow them to what the
        // service accepts.
        const { serverId, event } = recordOf(given)
        if (!isPlainText(serverId, MAXIMUM_ID_LENGTH) || !isGroupMeeting(event))
          throw new Error('invalid_args')
        return dezarudService.createCalendarGroup(serverId, event)
      },

      async dezarudCalendarGroupOpen(_window, given) {
        const { serverId, icalUid } = recordOf(given)
        if (!isPlainText(serverId, MAXIMUM_ID_LENGTH) || !isPlainText(icalUid, MAXIMUM_UID_LENGTH))
          throw new Error('invalid_args')
        // The window names only a server and a meeting. The workspace and the channel come from
        // this lookup, so the window cannot choose the address that opens.
        const group = await dezarudService.getCalendarGroup(icalUid)
        const { available, workspaceSlug, channelId } = group
        // A group found on server "s2" is refused if the window asked for "s1", even if it is
        // available. The slug and the channel id are both needed to build the path.
        if (!available || group.serverId !== serverId || !workspaceSlug || !channelId)
          throw new Error('calendar_group_unavailable')
        await shell.openAddress(environment.getURL(dezarudChannelPath(workspaceSlug, channelId)))
      },

      async dezarudCalendarGroupInvite(_window, given) {
        const { serverId, channelId, emails } = recordOf(given)
        // An invitation without addresses is refused here, whereas isGroupMeeting has no such
        // check of the length for a new group.
        const isValid =
          isPlainText(serverId, MAXIMUM_ID_LENGTH) &&
          isPlainText(channelId, MAXIMUM_ID_LENGTH) &&
          isPlainTextList(emails, ADDRESSES) &&
          emails.length > 0
        if (!isValid) throw new Error('invalid_args')
        return dezarudService.inviteCalendarGroupAttendees(serverId, channelId, emails)
      },
    },
    requireFeature,
  )
}

/**
 * One unfit field rejects the whole meeting, which the caller reports as invalid_args. The start
 * and end are checked as short texts and are not parsed as dates.
 */
const isGroupMeeting = (value: unknown): value is GroupMeeting =>
  isRecord(value) &&
  isPlainText(value.icalUid, MAXIMUM_UID_LENGTH) &&
  isPlainText(value.eventId, 2048) &&
  (value.source === 'google' || value.source === 'outlook') &&
  isPlainText(value.title, MEETING_GROUP_TITLE_MAX) &&
  isPlainText(value.startTime, 64) &&
  isPlainText(value.endTime, 64) &&
  isPlainTextList(value.attendeeEmails, ADDRESSES)
