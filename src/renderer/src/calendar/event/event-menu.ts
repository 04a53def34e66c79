// Builds the context menu of an event. The component that shows the menu also runs the chosen action.

import type { ContextMenuItem } from '#renderer/components/context-menu-item.ts'
import type { EventPermissions } from './event-permissions.ts'

export type EventMenuAction =
  | 'color'
  | 'edit'
  | 'duplicate'
  | 'reply'
  | 'reply-all'
  | 'forward'
  | 'dezarud-group'
  | 'rsvp-accept'
  | 'rsvp-tentative'
  | 'rsvp-decline'
  | 'delete'

export type EventMenuItem = ContextMenuItem & Readonly<{ action: EventMenuAction }>

/**
 * Fields left out simply remove their items, so an empty context is valid and still yields
 * "duplicate" plus whatever the permissions grant.
 */
export type EventMenuContext = Readonly<{
  /** Absent where the event's colour cannot be changed. */
  color?: Readonly<{ picker?: ContextMenuItem['colorPicker'] }>
  hasOrganizerEmail?: boolean
  hasReplyAllRecipients?: boolean
  /** Null when the event cannot be forwarded; "forward-disabled" when its organiser does not allow that. */
  forwardRoute?: string | null
  /** Absent until it is known whether the meeting has a group chat. */
  calendarGroup?: Readonly<{ hasGroup: boolean; busy: boolean }>
}>

type Permissions = Pick<EventPermissions, 'canEdit' | 'canRsvp' | 'canDelete'>
/**
 * The falsy values are what `condition && item` leaves behind when the condition fails; isItem
 * filters them out.
 */
type Candidate = EventMenuItem | false | undefined

/**
 * The order of the list is the order of the menu. "duplicate" depends on no condition and comes
 * before the first separator, so a separator can never open the menu.
 */
export const buildEventMenuItems = (
  { canEdit, canRsvp, canDelete }: Permissions,
  { color, calendarGroup, ...context }: EventMenuContext,
): readonly EventMenuItem[] => {
  const items: readonly Candidate[] = [
    color && {
      action: 'color',
      icon: 'tag',
      i18nKey: 'calendar.contextMenu.color',
      ...(color.picker && { colorPicker: color.picker }),
    },
    canEdit && { action: 'edit', icon: 'pen', i18nKey: 'calendar.contextMenu.edit' },
    { action: 'duplicate', icon: 'copy', i18nKey: 'calendar.contextMenu.duplicate' },
    ...composeItems(context),
    calendarGroup && groupItem(calendarGroup),
    ...(canRsvp ? ANSWER_ITEMS : []),
    canDelete && {
      action: 'delete',
      icon: 'trash',
      i18nKey: 'calendar.contextMenu.delete',
      separatorBefore: true,
      danger: true,
    },
  ]
  return items.filter(isItem)
}

/**
 * These three appear together or not at all, so the separator can be fixed on the first one.
 */
const ANSWER_ITEMS: readonly EventMenuItem[] = [
  {
    action: 'rsvp-accept',
    icon: 'check',
    i18nKey: 'calendar.contextMenu.rsvpAccept',
    separatorBefore: true,
  },
  { action: 'rsvp-tentative', icon: 'clock', i18nKey: 'calendar.contextMenu.rsvpTentative' },
  { action: 'rsvp-decline', icon: 'close', i18nKey: 'calendar.contextMenu.rsvpDecline' },
]

/**
 * Any of these items may be missing, so the separator cannot be fixed on one of them as it is for
 * the answers.
 */
const composeItems = ({
  hasOrganizerEmail,
  hasReplyAllRecipients,
  forwardRoute,
}: EventMenuContext): readonly EventMenuItem[] => {
  // A forbidden "forward" stays visible but disabled, with a reason to show; only an empty or null
  // route removes it.
  const items: readonly Candidate[] = [
    hasOrganizerEmail && { action: 'reply', icon: 'reply', i18nKey: 'calendar.contextMenu.reply' },
    hasReplyAllRecipients && {
      action: 'reply-all',
      icon: 'replyAll',
      i18nKey: 'calendar.contextMenu.replyAll',
    },
    Boolean(forwardRoute) && {
      action: 'forward',
      icon: 'forward',
      i18nKey: 'calendar.contextMenu.forward',
      ...(forwardRoute === 'forward-disabled' && {
        disabled: true,
        disabledReasonKey: 'calendar.forward.disabledReason',
      }),
    },
  ]
  // Filtering has to come first, so that index 0 is the first item really shown. With no organiser
  // address, a "reply-all" and "forward" pair gets true and false.
  return items.filter(isItem).map((item, index) => ({ ...item, separatorBefore: index === 0 }))
}

/**
 * The item keeps its action whether or not a group exists; only the icon and label differ. While
 * busy it stays in place, disabled.
 */
const groupItem = ({ hasGroup, busy }: NonNullable<EventMenuContext['calendarGroup']>): EventMenuItem => ({
  action: 'dezarud-group',
  icon: hasGroup ? 'external' : 'plus',
  i18nKey: hasGroup ? 'calendar.popover.groupChat' : 'calendar.popover.createGroupChat',
  separatorBefore: true,
  disabled: busy,
})

const isItem = (item: Candidate): item is EventMenuItem => Boolean(item)
