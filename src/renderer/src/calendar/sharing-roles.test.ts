/*
 * Checks which sharing roles are offered for existing entries and for new people. Roles are joined
 * into one string, so their order counts as well.
 */
import { expect, test } from 'vitest'
import type { SharingPlatform, SharingRole } from '#shared/types/calendar-accounts.ts'
import { personSharingRolesFor, sharingPlatformFor, sharingRolesForRow } from './sharing-roles.ts'

const GOOGLE = 'freeBusyRead read write'
const OUTLOOK = 'freeBusyRead limitedRead read write'

type Case = readonly [SharingPlatform, allowed: string, isOrgDefault: boolean, offered: string]

// The order of the allowed roles does not matter: "write none" becomes "none write". Google knows
// neither "none" nor "limitedRead", so allowing just these leads to its usual three roles.
test.each<Case>([
  ['google', 'write none read', false, 'read write'],
  ['google', 'limitedRead none', false, GOOGLE],
  ['google', '', true, GOOGLE],
  ['outlook', 'write none', false, 'none write'],
  ['outlook', '', false, OUTLOOK],
  ['outlook', '', true, `none ${OUTLOOK}`],
])(
  'in %s, an entry that allows "%s" (whole organisation: %s) offers "%s"',
  (platform, allowed, all, offered) => {
    // Splitting an empty text gives one empty string, which must be removed to get an empty list.
    const roles = allowed.split(' ').filter(Boolean) as SharingRole[]
    expect(sharingRolesForRow(platform, roles, all).join(' ')).toBe(offered)
  },
)

test('a provider is recognised by each of its names', () => {
  const offeredFor = (platform?: string) => personSharingRolesFor(sharingPlatformFor(platform)).join(' ')
  expect(['Gmail', 'GOOGLE', 'outlook', undefined].map(offeredFor)).toEqual([
    GOOGLE,
    GOOGLE,
    OUTLOOK,
    OUTLOOK,
  ])
})
