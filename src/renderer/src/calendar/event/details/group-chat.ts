// The group chat of a meeting: finds it, opens it, or creates it for the people of the meeting.

import { type ComputedRef, computed, shallowReactive, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { localizedFailure } from '#renderer/core/failure-text.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { dismissToast } from '#renderer/core/toasts.ts'
import { writtenTitle } from '#shared/calendar/event-title.ts'
import { MEETING_GROUP_GUESTS_MAX, MEETING_GROUP_TITLE_MAX } from '#shared/calendar/meeting-group-limits.ts'
import { isCalendarAddress } from '#shared/mail/addresses.ts'
import { cutText } from '#shared/text/cut.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import type { IpcError } from '#shared/types/ipc-result.ts'
import type { GroupInviteOutcome, MeetingGroup } from '#shared/types/meeting-group.ts'
import { calendarHostApi } from '../../host-api.ts'
import { useEventMemories } from '../event-memories.ts'
import { useEventNotices } from '../event-notices.ts'

const { nativeAgent: teamChat } = calendarHostApi

/** Leaves time to reach the button: a toast does not stay while the pointer is over it. */
const CREATED_TOAST_MS = 8000
/** Closes by itself; an error toast would otherwise stay until the user closes it. */
const INVITED_TOAST_MS = 10_000

const isGone = ({ message }: IpcError): boolean => message === 'calendar_group_unavailable'

type GroupChat = Readonly<{
  /** What the menu needs to know. Undefined while there is nothing to offer. */
  menuContext: ComputedRef<Readonly<{ hasGroup: boolean; busy: boolean }> | undefined>
  openOrCreate(): Promise<void>
  /** People who could not be added to the group and can be invited by e-mail. */
  pendingInvites: ComputedRef<readonly string[]>
  /** Sending can take a while for many guests. */
  isInviting: ComputedRef<boolean>
  sendInvites(): Promise<void>
  dropInvites(): void
}>

export const useGroupChat = (event: () => CalendarEvent): GroupChat => {
  const { t } = useI18n()
  const { meetingGroups } = useEventMemories()
  const notices = useEventNotices()

  const createState = () => ({
    group: null as MeetingGroup | null,
    isLoading: false,
    isBusy: false,
    pendingInvites: [] as readonly string[],
    isInviting: false,
  })
  const state = shallowReactive(createState())

  const uid = computed(() => event().icalUid ?? '')
  /**
   * Called before a wait. The returned function tells whether the details still show the same meeting to the same
   * user.
   */
  const fenceMeeting = (): (() => boolean) => {
    const [shown, isSameUser] = [uid.value, notices.fence()]
    return () => uid.value === shown && isSameUser()
  }

  /**
   * Identifies the newest look-up. The user's own action replaces it, since that is newer than the answer of the
   * look-up.
   */
  let latestLookUp = Symbol()
  const lookUp = async (icalUid: string): Promise<void> => {
    const ownLookUp = Symbol()
    latestLookUp = ownLookUp
    Object.assign(state, createState())
    if (!icalUid || !appPreferences.calendarDezarudGroupChatEffective) return
    const known = meetingGroups.get(icalUid)
    if (known) state.group = known
    if (known?.channelId) return
    state.isLoading = !known
    const isSameUser = notices.fence()
    const answer = await teamChat.dezarudCalendarGroup(icalUid)
    if (latestLookUp !== ownLookUp || !isSameUser()) return
    state.isLoading = false
    if (!answer.success) return
    state.group = answer.data.available ? answer.data : null
    if (state.group) meetingGroups.set(icalUid, state.group)
    else meetingGroups.delete(icalUid)
  }
  watch([uid, () => appPreferences.calendarDezarudGroupChatEffective], ([icalUid]) => lookUp(icalUid), {
    immediate: true,
  })
  // A group that seemed not to be created may exist: perhaps only the answer was lost.
  whenServersAnswerAgain(() => {
    if (!state.group?.channelId && !state.isLoading && !state.isBusy) void lookUp(uid.value)
  })

  /**
   * Opens the group. Returns false only when the group no longer exists, which cannot be known without a network. A
   * failure is shown to the user while `isWanted` holds.
   */
  const open = async (serverId: string, icalUid: string, isWanted: () => boolean): Promise<boolean> => {
    const answer = await teamChat.dezarudCalendarGroupOpen({ serverId, icalUid })
    if (answer.success) return true
    const { error } = answer
    if (isGone(error)) meetingGroups.delete(icalUid)
    const logKey = isGone(error) ? 'calendar.popover.groupChatUnavailable' : 'agent.home.pageNotOpened'
    const text = localizedFailure(error, t(logKey), '[GroupChat]', 'open')
    if (isWanted()) notices.showToast({ tone: 'warn', text, logKey })
    return !isGone(error)
  }

  const openKnown = async (group: MeetingGroup, serverId: string): Promise<void> => {
    const isShown = fenceMeeting()
    if ((await open(serverId, uid.value, isShown)) || !isShown()) return
    // Without its channel, the next click creates a new group.
    const { channelId: _gone, ...server } = group
    state.group = server
  }

  const create = async (serverId: string): Promise<void> => {
    const { id: eventId, source, accountId, startTime, endTime, organizerEmail, attendees = [] } = event()
    const icalUid = uid.value
    const [isShown, isSameUser] = [fenceMeeting(), notices.fence()]
    const tellFailure = notices.prepareFailure()
    const creatingKey = 'calendar.popover.groupChatCreating'
    const creatingToast = notices.showToast({ text: t(creatingKey), duration: 0, logKey: creatingKey })
    const title = channelNameOf(writtenTitle(event().title)) || t('calendar.noTitle')
    const meeting = { icalUid, eventId, source, accountId, title, startTime, endTime, organizerEmail }
    const answer = await teamChat.dezarudCalendarGroupCreate({
      serverId,
      event: { ...meeting, attendeeEmails: attendees.map(({ email }) => email) },
    })
    dismissToast(creatingToast)
    const created = answer.success && answer.data.channelId ? answer.data : null
    if (created && isSameUser()) meetingGroups.set(icalUid, created)
    if (!isShown()) return
    if (!created) {
      tellFailure('calendar.popover.groupChatFailed')
      return
    }
    state.group = created
    showCreated(created, attendees.length, () => open(serverId, icalUid, isSameUser))
    // A meeting room reads no mail.
    state.pendingInvites = (created.unresolvedAttendees ?? []).filter(address => !isCalendarAddress(address))
  }

  const showCreated = (created: MeetingGroup, guestCount: number, onClick: () => unknown): void => {
    const total = created.attendeeCount ?? guestCount
    const added = created.addedCount ?? total
    const unresolved = created.unresolvedAttendees?.length ?? 0
    const logKey = 'calendar.popover.groupChatCreated'
    notices.showToast({
      tone: 'success',
      text: t(logKey),
      subtext:
        unresolved > 0
          ? t('calendar.popover.groupChatPartial', { added, total, unresolved }, total)
          : t('calendar.popover.groupChatAllAdded', { added }, added),
      action: { label: t('calendar.popover.groupChatOpen'), onClick },
      duration: CREATED_TOAST_MS,
      logKey,
    })
  }

  const openOrCreate = async (): Promise<void> => {
    const { group } = state
    if (!uid.value || !group?.serverId || state.isBusy) return
    state.isBusy = true
    latestLookUp = Symbol()
    const isShown = fenceMeeting()
    await (group.channelId ? openKnown(group, group.serverId) : create(group.serverId))
    if (isShown()) state.isBusy = false
  }

  const sendInvites = async (): Promise<void> => {
    const { pendingInvites: emails, group } = state
    if (state.isInviting || emails.length === 0) return
    if (!group?.serverId || !group.channelId) {
      state.pendingInvites = []
      return
    }
    state.isInviting = true
    const isShown = fenceMeeting()
    const { serverId, channelId } = group
    const answer = await teamChat.dezarudCalendarGroupInvite({ serverId, channelId, emails })
    if (!isShown()) return
    Object.assign(state, { isInviting: false, pendingInvites: [] })
    const allFailed = { invited: [], failed: emails.map(email => ({ email, reason: 'failed' as const })) }
    showInvited(answer.success ? answer.data : allFailed)
  }

  const showInvited = ({ invited, failed }: GroupInviteOutcome): void => {
    if (failed.length === 0) {
      const logKey = 'calendar.popover.groupChatInviteAllSent'
      notices.showToast({
        tone: 'success',
        text: t(logKey, { invited: invited.length }, invited.length),
        logKey,
      })
      return
    }
    const logKey = 'calendar.popover.groupChatInvitePartial'
    notices.showToast({
      tone: invited.length === 0 ? 'error' : 'warn',
      text: t(logKey, { invited: invited.length, failed: failed.length }),
      subtext: describeFailures(failed),
      subtextLines: 3,
      duration: INVITED_TOAST_MS,
      logKey,
    })
  }

  const describeFailures = (failed: GroupInviteOutcome['failed']): string =>
    [...Map.groupBy(failed, ({ reason }) => reason)]
      .map(([reason, entries]) =>
        t('calendar.popover.groupChatInviteFailedGroup', {
          reason: t(`calendar.popover.groupChatInviteFailReason.${reason}`),
          emails: entries.map(({ email }) => email).join(', '),
        }),
      )
      .join(' · ')

  /**
   * Whether a group can be created. The server reads the meeting itself, and can do that only for Google and Outlook.
   */
  const canStart = (): boolean => {
    const { source, attendees = [] } = event()
    return (source === 'google' || source === 'outlook') && attendees.length <= MEETING_GROUP_GUESTS_MAX
  }

  return {
    menuContext: computed(() => {
      if (!state.group || state.isLoading) return undefined
      const hasGroup = Boolean(state.group.channelId)
      return hasGroup || canStart() ? { hasGroup, busy: state.isBusy } : undefined
    }),
    openOrCreate,
    pendingInvites: computed(() => state.pendingInvites),
    isInviting: computed(() => state.isInviting),
    sendInvites,
    dropInvites() {
      state.pendingInvites = []
    },
  }
}

/** Puts the title on one line: it can contain tabs and line breaks. */
const channelNameOf = (title: string): string =>
  cutText(title.replace(/\p{Cc}+/gu, ' ').trim(), MEETING_GROUP_TITLE_MAX)
