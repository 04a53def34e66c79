// What the user can do to the event that the preview shows. Whatever changes it opens the dialog for quick actions.

import { computed, shallowRef, watch } from 'vue'
import { type ForwardOpening, useEventOpenings } from '#renderer/calendar/event-openings.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { openBodyLink } from '#renderer/core/open-link.ts'
import type { QorcalAction, QorcalActionName } from '#shared/agent/calendar-action-file.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import { resolveEventMeeting } from '#shared/calendar/meeting-links.ts'
import type { CalendarEvent, GetEventParams } from '#shared/types/calendar-event.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import type { AgentHomeFeed } from './feed/todo-feed.ts'
import type { CalendarFollowUp } from './todo-pill.ts'

/** What the dialog for quick actions shows of an event. */
export type EventQuickAction = Readonly<{
  action: 'event'
  event: QorcalAction
  title: string
  /** The user wants to add some, and begins to type their names. */
  startsWithGuests?: boolean
  /** Lets an edit delete the event as well. */
  deleteEvent?: QorcalAction
  deleteTitle?: string
}>

type PreviewedEvents = Pick<
  AgentHomeFeed,
  'calendarEvents' | 'inviteEvents' | 'previewCalendarEvent' | 'previewInviteEvent' | 'previewTodoId'
>

const TITLE_KEYS: Readonly<Partial<Record<QorcalActionName, string>>> = {
  respond: 'agent.home.qa.rsvpTitle',
  modify: 'agent.home.qa.editEventTitle',
  delete: 'agent.home.qa.deleteEventTitle',
  forward: 'calendar.contextMenu.forward',
}

const ACTIONS = { 'cal-respond': 'respond', 'cal-modify': 'modify', 'cal-delete': 'delete' } as const

export const useEventActions = (feed: PreviewedEvents, open: (request: EventQuickAction) => void) => {
  const { t } = i18n.global
  const openings = useEventOpenings()
  const { event, readAnew } = usePreviewedEvent(feed)

  const calActionTitle = (action: QorcalActionName): string =>
    t(TITLE_KEYS[action] ?? 'agent.home.qa.eventTitle')

  const openEdit = (edited: CalendarEvent, opening?: Extract<ForwardOpening, { kind: 'modify' }>): void =>
    open({
      action: 'event',
      event: {
        ...openings.actionOn(edited, 'modify'),
        ...(opening?.forwardRoute && { forwardRoute: opening.forwardRoute }),
      },
      title: calActionTitle('modify'),
      startsWithGuests: opening !== undefined,
      ...(openings.permissionsOf(edited).canDelete && {
        deleteEvent: openings.actionOn(edited, 'delete'),
        deleteTitle: calActionTitle('delete'),
      }),
    })

  const openRoute = (routed: CalendarEvent, opening: ForwardOpening | null, seedTitle: string): void => {
    if (opening?.kind === 'seed') open({ action: 'event', event: opening.seed, title: seedTitle })
    else if (opening) openEdit(routed, opening)
  }

  const seedTitleOf = (opening: ForwardOpening | null): string => {
    const seed = opening?.kind === 'seed' ? opening.seed : undefined
    if (seed?.forwardCopy) return t('calendar.forward.titleCopy')
    return calActionTitle(seed?.attendeeForward ? 'forward' : 'modify')
  }

  const onCalOpenAction = (action: 'respond' | 'modify' | 'delete'): void => {
    if (!event.value) return
    if (action === 'modify') openEdit(event.value)
    else
      open({
        action: 'event',
        event: openings.actionOn(event.value, action),
        title: calActionTitle(action),
      })
  }

  const joinMeeting = (joined: CalendarEvent): void => {
    const meeting = resolveEventMeeting(joined)
    if (meeting) void openBodyLink(meeting.meetingUrl)
  }
  const attachToPrompt = (attached: CalendarEvent): void => {
    const payload = openings.attachmentOf(attached)
    if (payload) useNativeAgentShellStore().pendingAttach = { kind: 'calendar', event: payload }
  }

  return {
    /** Null while the preview shows none. */
    event,
    /** After the user has changed it: today's list may not know it yet. */
    readAnew,
    /** Whether the assistant can reach it. */
    attachmentOf: openings.attachmentOf,
    canForward: computed(() => event.value !== null && openings.forward(event.value) !== null),
    canAddGuests: computed(() => event.value !== null && openings.addGuests(event.value) !== null),

    onCalendarFollowUp({ kind }: CalendarFollowUp): void {
      if (!event.value) return
      if (kind === 'cal-join') joinMeeting(event.value)
      else if (kind === 'cal-attach') attachToPrompt(event.value)
      else onCalOpenAction(ACTIONS[kind])
    },
    openCalForwardCard(): void {
      const opening = event.value && openings.forward(event.value)
      if (event.value) openRoute(event.value, opening, seedTitleOf(opening))
    },
    onCalAddGuests(): void {
      if (event.value) openRoute(event.value, openings.addGuests(event.value), calActionTitle('modify'))
    },
    onCalDuplicate(): void {
      if (!event.value) return
      const title = t('calendar.contextMenu.duplicate')
      open({ action: 'event', event: openings.duplicate(event.value), title })
    },
  }
}

/** Tells the copies apart that two mailboxes hold of one meeting. */
const copyKeyOf = (event: CalendarEvent | null | undefined): string =>
  event ? `${calendarEventKey(event)} ${event.accountEmail ?? ''}` : ''

/** An event of another day is known by name and time alone, and an answer shows in today's list only after a while. */
const usePreviewedEvent = (feed: PreviewedEvents) => {
  const listed = computed(() => feed.previewCalendarEvent ?? feed.previewInviteEvent)
  /** By `copyKeyOf`. They also stand in while an event that the user comes back to is read anew. */
  const read = shallowRef<ReadonlyMap<string, CalendarEvent>>(new Map())
  const event = computed(() => read.value.get(copyKeyOf(listed.value)) ?? listed.value)

  /** An invitation to an event that no calendar has held yet can still be answered. */
  const forgetDeleted = (): void => {
    if (!event.value?.accountId) return
    const goneKey = copyKeyOf(listed.value)
    read.value = new Map([...read.value].filter(([copyKey]) => copyKey !== goneKey))
    // The feed would show it again with the next look at the to-do.
    if (feed.previewInviteEvent && feed.previewTodoId)
      feed.inviteEvents = new Map(feed.inviteEvents).set(feed.previewTodoId, null)
  }

  /** Answers whether it still exists, as far as is known. */
  const readAnew = async (reading: Pick<GetEventParams, 'refreshProvider'> = {}): Promise<boolean> => {
    if (!listed.value) return false
    const copyKey = copyKeyOf(listed.value)
    const todoId = feed.previewTodoId
    const { id: eventId, source: platform, calendarId, accountEmail } = listed.value
    const answer = await callMain(main =>
      main.calendar?.getEvent({
        ...reading,
        eventId,
        platform,
        calendarId,
        accountEmail,
        reportFailure: true,
      }),
    )
    const isGone = !answer.success && (answer.error.status === 404 || answer.error.code === 'event_not_found')
    // Today's list can be quicker to tell that it is gone.
    if (copyKeyOf(listed.value) !== copyKey) return !isGone || feed.previewTodoId !== todoId
    if (isGone) forgetDeleted()
    // Of an event in the calendar of an IMAP mailbox there is only the list.
    else if (answer.success && answer.data) read.value = new Map(read.value).set(copyKey, answer.data)
    return !isGone
  }
  // The feed has found the event of an invitation once, and does not follow it.
  watch(
    listed,
    now => {
      if (now && (read.value.has(copyKeyOf(now)) || feed.previewInviteEvent || !now.accountId))
        void readAnew()
    },
    { immediate: true },
  )
  watch(
    () => feed.calendarEvents,
    () => feed.previewInviteEvent && void readAnew(),
  )

  return { event, readAnew }
}
