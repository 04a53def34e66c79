// The menu in the head of an event's details. It offers what the buttons there do not.

import { buildEventMenuItems, type EventMenuContext, type EventMenuItem } from '../event-menu.ts'
import type { EventPermissions } from '../event-permissions.ts'

const CARD_ACTIONS: readonly string[] = [
  'reply',
  'reply-all',
  'forward',
  'duplicate',
  'dezarud-group',
  'color',
]

type Card = Readonly<{
  /** The head has buttons for replies, and the list of guests one to add more. */
  hasNewerFeatures: boolean
  hasReplyButton: boolean
  canDuplicate: boolean
}>

export const buildEventCardMenuItems = (
  permissions: EventPermissions,
  context: EventMenuContext,
  { hasNewerFeatures, hasReplyButton, canDuplicate }: Card,
): readonly EventMenuItem[] => {
  const isOffered = ({ action }: EventMenuItem): boolean => {
    if (action === 'reply-all' || action === 'forward') return !hasNewerFeatures
    if (action === 'reply') return !hasReplyButton
    return action === 'duplicate' ? canDuplicate : CARD_ACTIONS.includes(action)
  }
  const [first, ...others] = buildEventMenuItems(permissions, context).filter(isOffered)
  return first ? [{ ...first, separatorBefore: false }, ...others] : []
}
