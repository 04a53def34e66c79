// The roles that a calendar can be shared with, for a person or a whole organisation. Google and Outlook offer
// different ones.

import type { SharingPlatform, SharingRole } from '#shared/types/calendar-accounts.ts'

const OUTLOOK_PERSON_ROLES: readonly SharingRole[] = ['freeBusyRead', 'limitedRead', 'read', 'write']
const GOOGLE_PERSON_ROLES: readonly SharingRole[] = ['freeBusyRead', 'read', 'write']
const ALL_ROLES_CANONICAL: readonly SharingRole[] = ['none', ...OUTLOOK_PERSON_ROLES]

/** Maps the names that accounts and servers use for a provider to the two that share calendars. */
export const sharingPlatformFor = (platform: string | null | undefined): SharingPlatform =>
  ['gmail', 'google'].includes(platform?.toLowerCase() ?? '') ? 'google' : 'outlook'

export const isGoogleSharingPlatform = (platform: string | null | undefined): boolean =>
  sharingPlatformFor(platform) === 'google'

/** The roles offered when a calendar is shared with a new person. */
export const personSharingRolesFor = (platform: SharingPlatform): readonly SharingRole[] =>
  isGoogleSharingPlatform(platform) ? GOOGLE_PERSON_ROLES : OUTLOOK_PERSON_ROLES

/** Whether an entry stands for everybody in the organisation. Google has no such entry. */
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

/**
 * The roles offered for an existing entry. When the server allows none that this client knows, the provider's usual
 * ones are offered.
 */
export const sharingRolesForRow = (
  platform: SharingPlatform,
  allowedRoles: readonly SharingRole[],
  isOrgDefault: boolean,
): readonly SharingRole[] => {
  const allowed = filterAllowedSharingRoles(platform, allowedRoles)
  return allowed.length > 0 ? allowed : fallbackSharingRolesFor(platform, isOrgDefault)
}
