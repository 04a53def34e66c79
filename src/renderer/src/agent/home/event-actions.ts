// The actions for the event in the preview. Each action that changes the event opens the dialog for quick actions.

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

/** What the dialog for quick actions needs for an event. */
export type EventQuickAction = Readonly<{
  action: 'event'
  event: QorcalAction
  title: string
  /** Focuses the field for guests, because the user wants to add some. */
  startsWithGuests?: boolean
  /** Adds a button that deletes the event while it is being edited. */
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
  const { event, reloadEvent } = usePreviewedEvent(feed)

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
    /** Null when the preview shows no event. */
    event,
    /** Called after the user has changed the event, because today's list may not be up to date yet. */
    reloadEvent,
    /** Returns null when the assistant cannot access the event. */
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

/** Identifies a copy of an event, because two accounts can each have one of the same meeting. */
const copyKeyOf = (event: CalendarEvent | null | undefined): string =>
  event ? `${calendarEventKey(event)} ${event.accountEmail ?? ''}` : ''

/**
 * Loads the event in the preview. The list knows only the name and time of events on other days, and shows an answer to an
 * invitation only after a while.
 */
const usePreviewedEvent = (feed: PreviewedEvents) => {
  const listed = computed(() => feed.previewCalendarEvent ?? feed.previewInviteEvent)
  /** Loaded events by `copyKeyOf`. They show at once when the user returns to an event, while it is loaded again. */
  const read = shallowRef<ReadonlyMap<string, CalendarEvent>>(new Map())
  const event = computed(() => read.value.get(copyKeyOf(listed.value)) ?? listed.value)

  /** Keeps an invitation to an event that is in no calendar yet, because it can still be answered. */
  const forgetDeleted = (): void => {
    if (!event.value?.accountId) return
    const goneKey = copyKeyOf(listed.value)
    read.value = new Map([...read.value].filter(([copyKey]) => copyKey !== goneKey))
    // Otherwise the feed would show the deleted event again with the same to-do.
    if (feed.previewInviteEvent && feed.previewTodoId)
      feed.inviteEvents = new Map(feed.inviteEvents).set(feed.previewTodoId, null)
  }

  /** Loads the event again. Returns false if it no longer exists. */
  const reloadEvent = async (reading: Pick<GetEventParams, 'refreshProvider'> = {}): Promise<boolean> => {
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
    // Another event is shown by now. Today's list may have removed the deleted one before this answer arrived.
    if (copyKeyOf(listed.value) !== copyKey) return !isGone || feed.previewTodoId !== todoId
    if (isGone) forgetDeleted()
    // For a calendar of an IMAP account, the server returns no single event, so the one from the list stays.
    else if (answer.success && answer.data) read.value = new Map(read.value).set(copyKey, answer.data)
    return !isGone
  }
  // The feed looks up the event of an invitation only once, so changes have to be loaded here.
  watch(
    listed,
    now => {
      if (now && (read.value.has(copyKeyOf(now)) || feed.previewInviteEvent || !now.accountId))
        void reloadEvent()
    },
    { immediate: true },
  )
  watch(
    () => feed.calendarEvents,
    () => feed.previewInviteEvent && void reloadEvent(),
  )

  return { event, reloadEvent }
}
