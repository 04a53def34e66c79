// Which colours an event can have, and whether its colour can be changed.

import type { ColorSwatch } from '#renderer/components/context-menu-item.ts'
import { GOOGLE_EVENT_COLORS } from '#shared/calendar/constants.ts'
import type { ColorCapability } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent, OutlookCategory } from '#shared/types/calendar-event.ts'
import { resolveEventPermissions } from '../event-permissions.ts'

/** "reauth": the user must first grant more permissions for the account. */
export type EventColorMode = 'writable' | 'reauth' | 'readonly'

/** `capability` belongs to the event's account. */
export const eventColorMode = (
  event: CalendarEvent,
  capability: ColorCapability['status'],
): EventColorMode => {
  if (!resolveEventPermissions(event).canRecolor) return 'readonly'
  if (capability === 'ok') return 'writable'
  return capability === 'reconnect_required' ? 'reauth' : 'readonly'
}

/** Null when the categories are no longer wanted by the time they arrive. */
export const loadEventSwatches = async (
  accountEmail: string,
  loadCategories: (accountEmail: string) => Promise<readonly OutlookCategory[]>,
  isStillWanted: () => boolean,
): Promise<readonly OutlookCategory[] | null> => {
  const categories = await loadCategories(accountEmail)
  return isStillWanted() ? categories : null
}

/** The colours to choose from: Google has a fixed set, while Outlook colours an event by its category. */
export const eventSwatches = (
  { source }: Pick<CalendarEvent, 'source'>,
  categories: readonly OutlookCategory[],
  t: (key: string) => string,
): readonly ColorSwatch[] =>
  source === 'google'
    ? GOOGLE_EVENT_COLORS.map(({ id, name, color }) => ({
        key: id,
        hex: color,
        label: t(`calendar.color.names.${name.toLowerCase()}`),
      }))
    : categories.map(({ name, hex }) => ({ key: name, hex, label: name }))
