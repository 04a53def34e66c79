// What a person, or a whole organisation, can be allowed to do with a calendar. Google and Outlook differ in that.

import type { SharingPlatform, SharingRole } from '#shared/types/calendar-accounts.ts'

const OUTLOOK_PERSON_ROLES: readonly SharingRole[] = ['freeBusyRead', 'limitedRead', 'read', 'write']
const GOOGLE_PERSON_ROLES: readonly SharingRole[] = ['freeBusyRead', 'read', 'write']
const ALL_ROLES_CANONICAL: readonly SharingRole[] = ['none', ...OUTLOOK_PERSON_ROLES]

/** Accounts and servers name their provider in several ways. */
export const sharingPlatformFor = (platform: string | null | undefined): SharingPlatform =>
  ['gmail', 'google'].includes(platform?.toLowerCase() ?? '') ? 'google' : 'outlook'

export const isGoogleSharingPlatform = (platform: string | null | undefined): boolean =>
  sharingPlatformFor(platform) === 'google'

/** For somebody new. */
export const personSharingRolesFor = (platform: SharingPlatform): readonly SharingRole[] =>
  isGoogleSharingPlatform(platform) ? GOOGLE_PERSON_ROLES : OUTLOOK_PERSON_ROLES

/** Google has no entry that stands for everybody in the organisation. */
export const isOutlookOrgDefault = (platform: SharingPlatform, isOrgDefault: boolean): boolean =>
  isOrgDefault && !isGoogleSharingPlatform(platform)

export const fallbackSharingRolesFor = (
  platform: SharingPlatform,
  isOrgDefault: boolean,
): readonly SharingRole[] =>
  isOutlookOrgDefault(platform, isOrgDefault) ? ALL_ROLES_CANONICAL : personSharingRolesFor(platform)

export const filterAllowedSharingRoles = (
  platform: SharingPlatform,
  allowedRoles: readonly SharingRole[],
): readonly SharingRole[] => {
  const legal = isGoogleSharingPlatform(platform) ? GOOGLE_PERSON_ROLES : ALL_ROLES_CANONICAL
  return legal.filter(role => allowedRoles.includes(role))
}

/** For an entry of the list. A server that allows nothing that we know has not really said. */
export const sharingRolesForRow = (
  platform: SharingPlatform,
  allowedRoles: readonly SharingRole[],
  isOrgDefault: boolean,
): readonly SharingRole[] => {
  const allowed = filterAllowedSharingRoles(platform, allowedRoles)
  return allowed.length > 0 ? allowed : fallbackSharingRolesFor(platform, isOrgDefault)
}
