export type GuestPermissions = Readonly<{
  guestsCanModify: boolean
  guestsCanInviteOthers: boolean
  guestsCanSeeOtherGuests: boolean
}>

export type GuestPermissionKey = keyof GuestPermissions

export const GUEST_PERMISSION_KEYS = [
  'guestsCanModify',
  'guestsCanInviteOthers',
  'guestsCanSeeOtherGuests',
] as const satisfies readonly GuestPermissionKey[]

/** What a provider gives to a new event when nothing is said. */
export const GUEST_PERMISSION_DEFAULTS: GuestPermissions = {
  guestsCanModify: false,
  guestsCanInviteOthers: true,
  guestsCanSeeOtherGuests: true,
}

/** Which permissions a provider lets its users choose. */
export const GUEST_PERMISSION_PLATFORM_KEYS: ReadonlyMap<string, readonly GuestPermissionKey[]> = new Map<
  string,
  readonly GuestPermissionKey[]
>([
  ['google', GUEST_PERMISSION_KEYS],
  ['outlook', ['guestsCanSeeOtherGuests']],
])

/** The key of a mailbox's saved defaults; empty when its provider has none to save. */
export const guestPermissionDefaultsKey = (provider: string, address: string): string => {
  const providerKey = provider.trim().toLowerCase()
  const mailbox = address.trim().toLowerCase()
  return mailbox && GUEST_PERMISSION_PLATFORM_KEYS.has(providerKey) ? `${providerKey}:${mailbox}` : ''
}

export const guestPermissionKeysForScope = (scopeKey: string): readonly GuestPermissionKey[] =>
  GUEST_PERMISSION_PLATFORM_KEYS.get(scopeKey.split(':', 1)[0] ?? '') ?? []

export const isProviderDefaultGuestPermissions = (
  flags: Partial<GuestPermissions>,
  offered: readonly GuestPermissionKey[],
): boolean =>
  offered.every(key => (flags[key] ?? GUEST_PERMISSION_DEFAULTS[key]) === GUEST_PERMISSION_DEFAULTS[key])

/** Null when nothing is left that differs from what the provider does anyway. */
export const sanitiseGuestPermissionDefaults = (
  input: unknown,
  offered: readonly GuestPermissionKey[],
): Partial<GuestPermissions> | null => {
  if (typeof input !== 'object' || input === null) return null
  const given = input as Partial<Record<GuestPermissionKey, unknown>>
  const flags: Partial<Record<GuestPermissionKey, boolean>> = {}
  for (const key of GUEST_PERMISSION_KEYS) {
    const value = Object.hasOwn(given, key) ? given[key] : undefined
    if (offered.includes(key) && typeof value === 'boolean') flags[key] = value
  }
  return isProviderDefaultGuestPermissions(flags, offered) ? null : flags
}

export type GuestPermissionDefaultsMap = Readonly<Record<string, Partial<GuestPermissions>>>

export const sanitiseGuestPermissionDefaultsMap = (input: unknown): GuestPermissionDefaultsMap => {
  if (typeof input !== 'object' || input === null || Array.isArray(input)) return {}
  const entries = Object.entries(input).flatMap(([storedKey, value]) => {
    const key = storedKey.toLowerCase()
    const colon = key.indexOf(':')
    if (colon <= 0 || key.endsWith(':')) return []
    const flags = sanitiseGuestPermissionDefaults(value, guestPermissionKeysForScope(key))
    return flags ? [[key, flags] as const] : []
  })
  return Object.fromEntries(entries)
}
