// What every pane of the calendar does with an event: a click opens its details, a double click its action card.
// `EventLayers` shows both; the pane passes it these actions.

import { computed, nextTick, type ShallowRef, shallowRef, watch } from 'vue'
import { keepFocus } from '#renderer/composables/kept-focus.ts'
import { openBodyLink } from '#renderer/core/open-link.ts'
import { useShellIntents } from '#renderer/core/ports/shell-intents.ts'
import { calendarTelemetry } from '#renderer/core/telemetry/calendar-telemetry.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import type { QorcalActionName } from '#shared/agent/calendar-action-file.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent, InvitationAnswer } from '#shared/types/calendar-event.ts'
import type { OpenEmailRequest } from '#shared/types/window-start.ts'
import { type ForwardOpening, openAddGuests, openForward } from '../../editor/forward-routes.ts'
import type { ActionCardHost } from '../../editor/host/card-host.ts'
import { calendarEventToQorcal, seedForDuplicate } from '../../editor/seeds.ts'
import { useCreateTarget } from '../../grid/drag/create-target.ts'
import { useCalendar } from '../../store/use-calendar.ts'
import { resolveEventPermissions } from '../event-permissions.ts'
import { buildEventReplyComposeSeed, type EventReplyMode } from '../event-reply.ts'
import { useCalendarForwardInPlace } from '../forward-in-place.ts'
import { detectDoubleClicks } from './double-click.ts'

type Shown = Readonly<{
  /** The event as it was when the details opened. */
  event: CalendarEvent
  /** The calendar does not show this event, for example because the meeting was declined. */
  isHidden: boolean
  /** Position of the opening element at that time. */
  triggerRect: DOMRectReadOnly
  /** Null while the pane has no size. */
  boundsRect: DOMRectReadOnly | null
}>

/** An element, or the last position of one that has been removed. */
type Trigger = Pick<Element, 'getBoundingClientRect'>

export type EventActions = ReturnType<typeof useEventActions>

/** `area` is the element inside which the details stay. */
export const useEventActions = (area: () => Element | null | undefined) => {
  const calendar = useCalendar()
  const intents = useShellIntents()
  const forwardInPlace = useCalendarForwardInPlace()
  const createTarget = useCreateTarget()
  const clicks = detectDoubleClicks()

  /** Both components are set while `EventLayers` is mounted. */
  const details: ShallowRef<Readonly<{ expand(): void }> | null> = shallowRef(null)
  const card: ShallowRef<ActionCardHost | null> = shallowRef(null)

  const shown = shallowRef<Shown | null>(null)
  const findIn = (events: readonly CalendarEvent[], eventKey: string | undefined): CalendarEvent | null =>
    (eventKey && events.find(event => calendarEventKey(event) === eventKey)) || null
  /** The event in its current version. Null when the calendar no longer shows it. */
  const findEvent = (eventKey: string | undefined): CalendarEvent | null =>
    findIn(calendar.visibleEvents, eventKey)
  /** Finds the same meeting in another mailbox of the user, which a new list can show instead. */
  const findCopy = ({ id, source }: CalendarEvent): CalendarEvent | null => {
    const copy = calendar.visibleEvents.find(event => event.id === id && event.source === source)
    return copy && calendar.events.includes(copy) ? copy : null
  }
  const popoverEvent = computed(() => {
    if (!shown.value) return null
    const { event, isHidden } = shown.value
    const eventKey = calendarEventKey(event)
    const visible = findEvent(eventKey)
    if (visible) return visible
    const listed = findIn(calendar.events, eventKey)
    if (isHidden) return listed ?? event
    return listed?.myResponseStatus === 'declined' ? null : findCopy(event)
  })
  const popoverKey = computed(() => popoverEvent.value && calendarEventKey(popoverEvent.value))
  const closeEventPopover = (): void => {
    shown.value = null
  }
  watch(popoverEvent, event => event || closeEventPopover())

  /** The events on screen around the shown one, the next one first. Empty in a day grid, which has a tab stop. */
  let neighbours: readonly HTMLElement[] = []
  /**
   * Moves the focus to the next event when the shown one has disappeared, as a meeting does that was declined in its
   * details.
   */
  const keepPaneFocus = (): Promise<void> =>
    keepFocus(
      () =>
        area()?.querySelector<HTMLElement>('[data-event-id][tabindex="0"]') ??
        neighbours.find(({ isConnected }) => isConnected),
      { preventScroll: true },
    )

  const openEventPopover = (event: CalendarEvent, trigger: Trigger): void => {
    const onScreen = [...(area()?.querySelectorAll<HTMLElement>('[data-event-key]') ?? [])]
    const place = trigger instanceof HTMLElement ? onScreen.indexOf(trigger) + 1 : 0
    neighbours = [...onScreen.slice(place), ...onScreen.slice(0, place).toReversed()]
    // The details return the focus to the trigger when they close, and a mouse click need not have focused it.
    if (trigger instanceof HTMLElement) trigger.focus({ preventScroll: true })
    const bounds = area()?.getBoundingClientRect()
    shown.value = {
      event,
      isHidden: findEvent(calendarEventKey(event)) === null,
      triggerRect: trigger.getBoundingClientRect(),
      boundsRect: bounds && bounds.width > 0 && bounds.height > 0 ? bounds : null,
    }
    featureFunnel.view('event_detail', { surface: 'calendar' })
  }
  const isShown = (event: CalendarEvent): boolean => popoverKey.value === calendarEventKey(event)

  /**
   * Opens the card after the details have closed and returned the focus to the event, so that the card later returns
   * it there too.
   */
  const openCard = async (open: (host: ActionCardHost) => void): Promise<void> => {
    closeEventPopover()
    await nextTick()
    // An open card may hold unsaved text, so it is not replaced.
    if (card.value && !card.value.isOpen) open(card.value)
  }
  const openAction = (event: CalendarEvent, action: QorcalActionName): void => {
    void openCard(host => host.open(event, action))
  }
  const openRoute = (event: CalendarEvent, opening: ForwardOpening | null): void => {
    if (!opening) closeEventPopover()
    else if (opening.kind === 'seed') void openCard(host => host.openSeed(opening.seed))
    else {
      const options = { forwardRoute: opening.forwardRoute, startsWithGuests: true }
      void openCard(host => host.open(event, 'modify', options))
    }
  }

  /** Opens the editor, or expands the details of an event that the user may not edit. */
  const editOrExpand = (event: CalendarEvent, source: 'chip_dblclick' | 'summary_dblclick'): void => {
    if (!resolveEventPermissions(event).canEdit) {
      if (isShown(event)) details.value?.expand()
      return
    }
    openAction(event, 'modify')
    calendarTelemetry.eventEditOpened(event.source, source)
  }
  /** Handles the browser's own double click, which also arrives when `detectDoubleClicks` has already recognised one. */
  const onEventDoubleClick = (event: CalendarEvent): void => {
    if (!card.value?.isOpen) editOrExpand(event, 'chip_dblclick')
  }

  return {
    details,
    card,
    shown,
    findEvent,
    /** The event whose details are shown, or null. */
    popoverEvent,
    isCardOpen: computed(() => card.value?.isOpen === true),
    isShown,
    openEventPopover,
    closeEventPopover,
    keepPaneFocus,
    openAction,
    openAnswer(event: CalendarEvent, response: InvitationAnswer): void {
      const seed = calendarEventToQorcal(event, 'respond', calendar.referenceTz)
      void openCard(host => host.openSeed({ ...seed, response }))
    },

    /**
     * Handles clicks, Enter and Space on an event. `at` is the click's `timeStamp`. Returns whether the click has
     * opened the details and is no second click.
     */
    onEventClick(event: CalendarEvent, trigger: Trigger, at: number): boolean {
      const isSecond = clicks.clickEvent({ eventKey: calendarEventKey(event), at })
      if (!isSecond && isShown(event)) {
        closeEventPopover()
        return false
      }
      openEventPopover(event, trigger)
      // An event that cannot be edited expands in its details, which must be mounted first.
      if (isSecond) void nextTick().then(() => onEventDoubleClick(event))
      return !isSecond
    },
    onEventDoubleClick,
    onCoveredEventClick(event: CalendarEvent, at: number): void {
      if (clicks.clickCoveredEvent({ eventKey: calendarEventKey(event), at })) onEventDoubleClick(event)
      else closeEventPopover()
    },
    openFull: (event: CalendarEvent): void => editOrExpand(event, 'summary_dblclick'),

    addGuests(event: CalendarEvent): void {
      const options = { inPlaceEnabled: forwardInPlace.enabled.value, tz: calendar.referenceTz }
      openRoute(event, openAddGuests(event, options))
    },
    forward(event: CalendarEvent): void {
      const options = {
        inPlaceEnabled: forwardInPlace.enabled.value,
        tz: calendar.referenceTz,
        copyAccountId: createTarget.accountId.value,
      }
      openRoute(event, openForward(event, options))
    },
    duplicate(event: CalendarEvent): void {
      const seed = seedForDuplicate(event, calendar.referenceTz, createTarget.accountId.value)
      void openCard(host => host.openSeed(seed))
    },

    joinMeeting: (meetingUrl: string): void => void openBodyLink(meetingUrl),
    composeTo({ accountId }: CalendarEvent, address: string): void {
      intents.post({ kind: 'mail.composeTo', target: 'mail', payload: { address, accountId } })
    },
    composeReply(event: CalendarEvent, mode: EventReplyMode): void {
      const seed = buildEventReplyComposeSeed(event, calendar.referenceTz, mode)
      const payload = { ...seed, accountId: event.accountId }
      if (seed) intents.post({ kind: 'mail.composeEventReply', target: 'mail', payload })
    },
    openEmail(email: OpenEmailRequest): void {
      closeEventPopover()
      intents.post({ kind: 'mail.openEmail', target: 'mail', payload: email })
    },
  }
}
