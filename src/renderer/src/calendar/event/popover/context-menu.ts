// The context menu of an event, and what each of its items does.

import { computed, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import type { ColorSwatch, ContextMenuItem } from '#renderer/components/context-menu-item.ts'
import { calendarTelemetry } from '#renderer/core/telemetry/calendar-telemetry.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { resolveForwardRoute } from '../../editor/forward-routes.ts'
import { useCalendar } from '../../store/use-calendar.ts'
import { useColorChange } from '../details/color-change.ts'
import { eventColorMode, eventSwatches } from '../details/event-color.ts'
import { useOutlookCategories } from '../details/outlook-categories.ts'
import { buildEventMenuItems, type EventMenuAction } from '../event-menu.ts'
import { resolveEventPermissions } from '../event-permissions.ts'
import { collectEventReplyAllTo, collectEventReplyTo } from '../event-reply.ts'
import { useCalendarForwardInPlace } from '../forward-in-place.ts'
import type { EventActions } from './use-event-actions.ts'

/** The event, and where the pointer was when the menu opened. */
type Opening = Readonly<{ eventKey: string; x: number; y: number }>

export type EventContextMenu = ReturnType<typeof useEventContextMenu>

/** `reportedAs` distinguishes the panes' menus in usage events. */
export const useEventContextMenu = (
  actions: EventActions,
  reportedAs: 'chip_menu' | 'agenda_menu' = 'chip_menu',
) => {
  // The menu remembers only the key of its event and derives everything else from it, so closing
  // it means clearing `opening`.
  const { t } = useI18n()
  const calendar = useCalendar()
  const forwardInPlace = useCalendarForwardInPlace()
  const { isSaving, changeColor } = useColorChange()

  const opening = shallowRef<Opening | null>(null)
  // Looked up again whenever the events change, so an open menu works on the current data and not
  // on a copy from when it was opened.
  const event = computed(() => actions.findEvent(opening.value?.eventKey))
  const closeContextMenu = (): void => {
    opening.value = null
  }
  // When the event can no longer be found, the opening is dropped too. Otherwise the menu could
  // come back once an event with the same key is loaded.
  watch(event, current => current || closeContextMenu())

  /** The event whose account needs a further permission before its colour can change. */
  const uncolorable = shallowRef<CalendarEvent | null>(null)
  // 'readonly' removes the colour item from the menu. 'reauth' keeps it, but a pick then only sets
  // `uncolorable`.
  const colorModeOf = (of: CalendarEvent) =>
    eventColorMode(of, calendar.eventColorCapability(of.accountId ?? ''))
  // Yields a mailbox only while the menu is open on an Outlook event whose colour can change, and
  // null otherwise.
  const categories = useOutlookCategories(() =>
    event.value?.source === 'outlook' && colorModeOf(event.value) !== 'readonly'
      ? event.value.accountEmail
      : null,
  )

  const items = computed((): readonly ContextMenuItem[] => {
    if (!event.value) return []
    const current = event.value
    const picker = {
      swatches: eventSwatches(current, categories.value, t),
      selectedKey: current.providerEventColorId ?? '',
      showClear: true,
      busy: isSaving.value,
    }
    // Spreading `false` adds nothing, so a read-only event gets no `color` entry at all.
    return buildEventMenuItems(resolveEventPermissions(current), {
      ...(colorModeOf(current) !== 'readonly' && { color: { picker } }),
      hasOrganizerEmail: collectEventReplyTo(current).length > 0,
      hasReplyAllRecipients: collectEventReplyAllTo(current).length > 0,
      forwardRoute: resolveForwardRoute(current, { inPlaceEnabled: forwardInPlace.enabled.value }),
    })
  })

  // The record must have a handler for every action of the type, so items that do nothing here
  // still need an empty one.
  const run: Readonly<Record<EventMenuAction, (on: CalendarEvent) => void>> = {
    edit: on => actions.openAction(on, 'modify'),
    duplicate: actions.duplicate,
    delete: on => actions.openAction(on, 'delete'),
    'rsvp-accept': on => actions.openAnswer(on, 'accepted'),
    'rsvp-tentative': on => actions.openAnswer(on, 'tentative'),
    'rsvp-decline': on => actions.openAnswer(on, 'declined'),
    reply: on => actions.composeReply(on, 'reply'),
    'reply-all': on => actions.composeReply(on, 'reply-all'),
    forward(on) {
      // The route is resolved again at the time of the click, and the usage event reports a
      // missing one as 'hidden'.
      const route = resolveForwardRoute(on, { inPlaceEnabled: forwardInPlace.enabled.value })
      calendarTelemetry.eventForwardClicked(on.source, reportedAs, route ?? 'hidden')
      actions.forward(on)
    },
    /** The colours are chosen inside the item itself. */
    color() {},
    /** Offered only in the event's details. */
    'dezarud-group'() {},
  }

  return {
    opening,
    items,
    uncolorable,
    closeContextMenu,

    openContextMenu(of: CalendarEvent, { clientX: x, clientY: y }: MouseEvent): void {
      opening.value = { eventKey: calendarEventKey(of), x, y }
    },

    onContextMenuPick({ action }: ContextMenuItem): void {
      // Must be read before the menu closes, because closing clears `opening` and with it `event`.
      const on = event.value
      closeContextMenu()
      if (!on) return
      // Closed before the action runs, so that this cannot close a layer which the action opens.
      actions.closeEventPopover()
      run[action as EventMenuAction](on)
    },

    async onColorPick({ key, hex }: Pick<ColorSwatch, 'key' | 'hex'>): Promise<void> {
      const of = event.value
      // A pick during a running save is ignored, so two colour changes from this menu never
      // overlap.
      if (!of || isSaving.value) return
      if (colorModeOf(of) === 'reauth') {
        // Holds the event itself, since `event` becomes empty as soon as the menu closes.
        uncolorable.value = of
        closeContextMenu()
        return
      }
      // While the colour is being saved, the user may close this menu and open another. Each
      // opening is a new object, so the comparison below closes only the menu in which the colour
      // was picked.
      const own = opening.value
      await changeColor({ event: of, colorId: key, hex })
      if (opening.value === own) closeContextMenu()
    },
  }
}
