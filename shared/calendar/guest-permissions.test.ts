import { expect, test } from 'vitest'
import { guestPermissionDefaultsKey, sanitiseGuestPermissionDefaultsMap } from './guest-permissions.ts'

test('defaults are kept for a mailbox whose provider offers a choice', () => {
  expect(guestPermissionDefaultsKey(' Google ', ' Ann@X.example')).toBe('google:ann@x.example')
  expect(guestPermissionDefaultsKey('imap', 'ann@x.example')).toBe('')
  expect(guestPermissionDefaultsKey('google', ' ')).toBe('')
})

test('stored defaults keep only what the provider offers and does not do anyway', () => {
  const stored = JSON.parse(`{
    "Google:ann@x.example": { "guestsCanModify": false, "guestsCanInviteOthers": false, "other": true },
    "outlook:ann@x.example": { "guestsCanModify": true, "guestsCanSeeOtherGuests": true },
    "outlook:bo@x.example": { "guestsCanSeeOtherGuests": false },
    "google:": { "guestsCanModify": true },
    ":x": { "guestsCanModify": true },
    "google:cy@x.example": { "guestsCanModify": "yes" },
    "__proto__": { "guestsCanModify": true }
  }`)
  expect(sanitiseGuestPermissionDefaultsMap(stored)).toEqual({
    'google:ann@x.example': { guestsCanModify: false, guestsCanInviteOthers: false },
    'outlook:bo@x.example': { guestsCanSeeOtherGuests: false },
  })
  expect(sanitiseGuestPermissionDefaultsMap([stored])).toEqual({})
})
