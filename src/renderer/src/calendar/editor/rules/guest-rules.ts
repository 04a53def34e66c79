// Rules for guests: who is invited, who is optional, and what guests may do.

import { setCalendarGuestPermissionDefaults } from '#renderer/core/preferences/preference-setters.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import {
  effectiveGuestPermissionDefaults,
  GUEST_PERMISSION_DEFAULTS,
  type GuestPermissionKey,
  guestPermissionDefaultAction,
  guestPermissionDefaultsKey,
  pickOfferedGuestPermissions,
  resolveGuestPermissionOffer,
  toggleGuestPermission,
} from '#shared/calendar/guest-permissions.ts'
import { looksLikeEmail } from '#shared/mail/addresses.ts'
import type { CardState } from '../card-state.ts'
import { trackCard } from '../card-telemetry.ts'
import { isEditForm } from '../confirm-request.ts'
import { normalizeAttendeeEmail, splitGuests } from '../guests.ts'
import { actionOf, type Card, isCreate, platformOf } from './card-mode.ts'
import { isOutOfOffice } from './out-of-office.ts'

/**
 * Whether the calendar could not invite one of the guests. Rooms and groups that are already invited may lack an
 * e-mail address.
 */
export const hasUnreachableGuest = ({ edited, action, isForm }: CardState): boolean => {
  // On a new event the set is empty, so each entry must look like an address. On an edit form, an
  // entry passes without that check only if its text is exactly the one in the action's list.
  const invited = new Set(isForm && action?.action !== 'create' ? action?.attendees : [])
  return splitGuests(edited.attendees).some(
    entry => !invited.has(entry) && !looksLikeEmail(normalizeAttendeeEmail(entry)),
  )
}

/** The guests that the event does not have yet. */
export const newGuestsOf = (card: Card): readonly string[] => {
  // Falls back to the entry's own text when no address can be taken from it. Otherwise all such
  // entries would share one empty key, and a single invited room without an address would hide
  // each newly added one.
  const keyOf = (entry: string): string => normalizeAttendeeEmail(entry) || entry
  const invited = new Set(actionOf(card)?.attendees.map(keyOf))
  return splitGuests(card.state.edited.attendees).filter(entry => !invited.has(keyOf(entry)))
}

/** The people to whom a forward goes. */
export const recipientsOf = (card: Card): readonly string[] =>
  actionOf(card)?.attendeeForward || actionOf(card)?.action === 'modify'
    ? newGuestsOf(card)
    : splitGuests(card.state.edited.attendees)

/**
 * Records the address in `explicitRoles` for both choices, so a guest switched to optional and
 * back still counts as explicitly set. Both sets are replaced by copies, which leaves a set that
 * is also held elsewhere, such as in the baseline, unchanged. An entry without an address changes
 * nothing and is not tracked.
 */
export const setAttendeeOptional = (state: CardState, entry: string, isOptional: boolean): void => {
  const address = normalizeAttendeeEmail(entry)
  if (!address) return
  const optional = new Set(state.optionalAttendees)
  if (isOptional) optional.add(address)
  else optional.delete(address)
  state.optionalAttendees = optional
  state.explicitRoles = new Set(state.explicitRoles).add(address)
  trackCard('calendar_attendee_role_changed', { optional: isOptional })
}

/**
 * An empty list means that the card has no permissions to offer, as for an out-of-office block or
 * a card that is neither a new event nor an edit form. Toggling and saving defaults both work from
 * this list.
 */
export const offeredPermissions = (card: Card): readonly GuestPermissionKey[] => {
  const isForm = isCreate(card) || isEditForm(card.state)
  if (!isForm || isOutOfOffice(card)) return []
  return resolveGuestPermissionOffer({
    platform: platformOf(card),
    mode: isCreate(card) ? 'create' : 'edit',
    stated: actionOf(card)?.supportedGuestPermissions,
  })
}

export const togglePermission = (card: Card, key: GuestPermissionKey): void => {
  const { state } = card
  state.guestPermissions = toggleGuestPermission(state.guestPermissions, key, offeredPermissions(card))
  // Stays set even if the user toggles back, so that `useSavedPermissions` cannot overwrite the
  // choice when the account lookup ends later.
  state.areGuestPermissionsTouched = true
}

/**
 * The account chosen in the card comes before the one named by the action, so the defaults follow
 * a change of account.
 */
const defaultsKeyOf = (card: Card): string =>
  guestPermissionDefaultsKey(
    platformOf(card),
    card.state.account?.email ?? actionOf(card)?.accountEmail ?? '',
  )

/** Applies the user's saved default permissions to a new event, once its account is known. */
export const useSavedPermissions = (card: Card): void => {
  const { state } = card
  if (!isCreate(card) || state.areGuestPermissionsTouched) return
  const saved = appPreferences.calendarGuestPermissionDefaults[defaultsKeyOf(card)]
  state.guestPermissions = effectiveGuestPermissionDefaults(saved)
}

/** Whether the current permissions can be saved as default ("set"), or the saved ones be removed ("clear"). */
export const permissionDefaultAction = (card: Card): 'none' | 'set' | 'clear' => {
  const key = defaultsKeyOf(card)
  if (!key) return 'none'
  const saved = appPreferences.calendarGuestPermissionDefaults[key]
  return guestPermissionDefaultAction(card.state.guestPermissions, saved, offeredPermissions(card))
}

export const changePermissionDefaults = async (card: Card): Promise<void> => {
  const { state } = card
  // Must be determined before the write, because it depends on the defaults that are saved now.
  const action = permissionDefaultAction(card)
  if (action === 'none') return
  const offered = offeredPermissions(card)
  // Null asks for the saved defaults to be removed.
  const flags = action === 'set' ? pickOfferedGuestPermissions(state.guestPermissions, offered) : null
  // If the write does not succeed, the card keeps its permissions and nothing is tracked.
  if (!(await setCalendarGuestPermissionDefaults(defaultsKeyOf(card), flags))) return
  // Only a new event returns to the built-in defaults. An existing event keeps its own
  // permissions.
  if (!flags && isCreate(card)) state.guestPermissions = GUEST_PERMISSION_DEFAULTS
  trackCard('calendar_guest_permissions_default_set', {
    platform: platformOf(card),
    action,
    mode: isCreate(card) ? 'create' : 'edit',
    modify: flags?.guestsCanModify ?? 'omit',
    invite_others: flags?.guestsCanInviteOthers ?? 'omit',
    see_guest_list: flags?.guestsCanSeeOtherGuests ?? 'omit',
  })
}
