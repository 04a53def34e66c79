/*
 * Checks guest permissions from the form to storage: what is offered, how the switches affect each
 * other, what saving writes and which defaults are kept. The two offers below are read once and
 * passed to the functions under test, because the same state gives different results under each.
 * States are compared as short words, or as objects where a missing key matters.
 */
import { expect, test } from 'vitest'
import {
  type GuestPermissionKey,
  type GuestPermissions,
  guestPermissionDefaultAction,
  guestPermissionDefaultsKey,
  guestPermissionsForPlatform,
  guestPermissionsPatch,
  resolveGuestPermissionOffer,
  sanitiseGuestPermissionDefaultsMap,
  seedGuestPermissions,
  toggleGuestPermission,
} from './guest-permissions.ts'

/**
 * The capital letter is deliberate input: the lookup ignores case and still finds all three
 * permissions.
 */
const google = guestPermissionsForPlatform('Google')
const outlook = guestPermissionsForPlatform('outlook')

/** Writes the permissions as words: "modify invite see" when all three are on. */
const words = (state: Partial<GuestPermissions>): string =>
  [
    state.guestsCanModify && 'modify',
    state.guestsCanInviteOthers && 'invite',
    state.guestsCanSeeOtherGuests && 'see',
  ]
    .filter(Boolean)
    .join(' ')

test('a form offers what the provider supports, and for an existing event what the server accepts', () => {
  // The order is the reverse of the provider's. The form keeps the provider's order, since it
  // filters that list by this one.
  const stated = ['guestsCanSeeOtherGuests', 'guestsCanModify'] as const
  const offer = (platform: string, mode: string, accepted?: readonly GuestPermissionKey[]) =>
    resolveGuestPermissionOffer({ platform, mode, stated: accepted })
  expect(offer('google', 'create')).toHaveLength(3)
  expect(offer('google', 'edit', stated)).toEqual(['guestsCanModify', 'guestsCanSeeOtherGuests'])
  expect(offer('outlook', 'edit', stated)).toEqual(['guestsCanSeeOtherGuests'])
  // Editing without a statement from the server offers nothing, as do an unknown mode and a
  // provider without an entry.
  expect([offer('google', 'edit'), offer('google', 'respond', stated), offer('caldav', 'create')]).toEqual([
    [],
    [],
    [],
  ])
})

// Switching "modify" on turns on all three, even those that were off, and locks the other two.
// Switching it off leaves them on but unlocks them, so in the fifth row "see" can then go off and
// "invite" remains.
test.each<
  [
    from: Partial<GuestPermissions>,
    offered: readonly GuestPermissionKey[],
    toggled: readonly GuestPermissionKey[],
    to: string,
  ]
>([
  [{}, google, [], 'invite see'],
  [{}, google, ['guestsCanInviteOthers'], 'see'],
  [
    { guestsCanInviteOthers: false, guestsCanSeeOtherGuests: false },
    google,
    ['guestsCanModify'],
    'modify invite see',
  ],
  [{ guestsCanModify: true }, google, ['guestsCanInviteOthers'], 'modify invite see'],
  [{ guestsCanModify: true }, google, ['guestsCanModify', 'guestsCanSeeOtherGuests'], 'invite'],
  // The form does not offer this permission, so it implies nothing.
  [{ guestsCanModify: true }, outlook, ['guestsCanSeeOtherGuests'], 'modify invite'],
  [{}, outlook, ['guestsCanInviteOthers'], 'invite see'],
])('%j, with %j offered and %j switched, becomes "%s"', (from, offered, toggled, to) => {
  // Each switch acts on the result of the one before, so the order counts: with the fifth row's
  // two keys swapped, "see" would still be locked and the result would be "invite see".
  const state = toggled.reduce(
    (now, key) => toggleGuestPermission(now, key, offered),
    seedGuestPermissions(from),
  )
  expect(words(state)).toBe(to)
})

test('saving an event writes only what its form has changed', () => {
  const opened = seedGuestPermissions(null)
  const changed = seedGuestPermissions({ guestsCanModify: true, guestsCanSeeOtherGuests: false })
  expect(guestPermissionsPatch(opened, opened, google)).toBeNull()
  // Inviting is offered but equals the baseline, so it is left out.
  expect(guestPermissionsPatch(changed, opened, google)).toEqual({
    guestsCanModify: true,
    guestsCanSeeOtherGuests: false,
  })
  expect(guestPermissionsPatch(changed, opened, outlook)).toEqual({ guestsCanSeeOtherGuests: false })
})

test('a new choice can be saved as default, and the saved one can be forgotten', () => {
  const hidden = { guestsCanSeeOtherGuests: false }
  const action = (chosen: Partial<GuestPermissions>, saved?: Partial<GuestPermissions>, offered = google) =>
    guestPermissionDefaultAction(seedGuestPermissions(chosen), saved, offered)
  // The third choice equals the provider's defaults but not the saved ones, so it can be saved
  // over them. The fourth equals the saved ones, which differ from the provider's, so they can be
  // cleared. With nothing offered there is no difference to find, hence the last "none".
  expect([
    action({}),
    action({ guestsCanModify: true }),
    action({}, hidden),
    action(hidden, hidden),
    action({ guestsCanModify: true }, undefined, outlook),
    action(hidden, undefined, []),
  ]).toEqual(['none', 'set', 'set', 'clear', 'none', 'none'])
})

test('defaults are stored only for accounts whose provider offers a choice', () => {
  expect(guestPermissionDefaultsKey(' Google ', ' Ann@X.example')).toBe('google:ann@x.example')
  expect(guestPermissionDefaultsKey('imap', 'ann@x.example')).toBe('')
  expect(guestPermissionDefaultsKey('google', ' ')).toBe('')
})

test('stored defaults keep only permissions that are offered and differ from the provider’s defaults', () => {
  // JSON.parse makes "__proto__" an ordinary own key, which an object literal would not, so the
  // function really meets it and drops it for lack of a colon.
  const stored = JSON.parse(`{
    "Google:ann@x.example": { "guestsCanModify": false, "guestsCanInviteOthers": false, "other": true },
    "outlook:ann@x.example": { "guestsCanModify": true, "guestsCanSeeOtherGuests": true },
    "outlook:bo@x.example": { "guestsCanSeeOtherGuests": false },
    "google:": { "guestsCanModify": true },
    ":x": { "guestsCanModify": true },
    "google:cy@x.example": { "guestsCanModify": "yes" },
    "__proto__": { "guestsCanModify": true }
  }`)
  // An entry is kept or dropped as a whole: "guestsCanModify": false equals the default, yet stays
  // because inviting differs. The text "yes" is not a boolean, which leaves that account with
  // nothing to keep.
  expect(sanitiseGuestPermissionDefaultsMap(stored)).toEqual({
    'google:ann@x.example': { guestsCanModify: false, guestsCanInviteOthers: false },
    'outlook:bo@x.example': { guestsCanSeeOtherGuests: false },
  })
  expect(sanitiseGuestPermissionDefaultsMap([stored])).toEqual({})
})
