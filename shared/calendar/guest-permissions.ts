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

/** What a provider gives to a new event when the request says nothing. */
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

/** Returns what the calendar's provider offers: nothing for other kinds of calendars. */
export const guestPermissionsForPlatform = (source: string): readonly GuestPermissionKey[] =>
  GUEST_PERMISSION_PLATFORM_KEYS.get(source.toLowerCase()) ?? []

/**
 * Returns the permissions that a form shows. For an event that exists, the server has to state which it
 * accepts.
 */
export const resolveGuestPermissionOffer = ({
  platform,
  mode,
  stated = [],
}: Readonly<{
  platform: string
  mode: string
  stated?: readonly GuestPermissionKey[] | undefined
}>): readonly GuestPermissionKey[] => {
  const offered = guestPermissionsForPlatform(platform)
  if (mode === 'create') return offered
  return mode === 'edit' ? offered.filter(key => stated.includes(key)) : []
}

/** Fills what the event or the saved defaults leave out with the provider's defaults. */
export const seedGuestPermissions = (
  given: Partial<GuestPermissions> | null | undefined,
): GuestPermissions => {
  const seed = (key: GuestPermissionKey): boolean => given?.[key] ?? GUEST_PERMISSION_DEFAULTS[key]
  return {
    guestsCanModify: seed('guestsCanModify'),
    guestsCanInviteOthers: seed('guestsCanInviteOthers'),
    guestsCanSeeOtherGuests: seed('guestsCanSeeOtherGuests'),
  }
}

/** Returns the permissions with which a new event starts. */
export const effectiveGuestPermissionDefaults = (
  saved: Partial<GuestPermissions> | undefined,
): GuestPermissions => seedGuestPermissions(saved)

/** Whether the choice is fixed because guests may change the event, which includes the rest. */
export const isImpliedByModify = (
  state: GuestPermissions,
  key: GuestPermissionKey,
  offered: readonly GuestPermissionKey[],
): boolean => key !== 'guestsCanModify' && offered.includes('guestsCanModify') && state.guestsCanModify

export const toggleGuestPermission = (
  state: GuestPermissions,
  key: GuestPermissionKey,
  offered: readonly GuestPermissionKey[],
): GuestPermissions => {
  if (!offered.includes(key) || isImpliedByModify(state, key, offered)) return state
  if (key === 'guestsCanModify' && !state.guestsCanModify)
    return { guestsCanModify: true, guestsCanInviteOthers: true, guestsCanSeeOtherGuests: true }
  return { ...state, [key]: !state[key] }
}

export const pickOfferedGuestPermissions = (
  state: GuestPermissions,
  offered: readonly GuestPermissionKey[],
): Partial<GuestPermissions> =>
  Object.fromEntries(
    GUEST_PERMISSION_KEYS.filter(key => offered.includes(key)).map(key => [key, state[key]] as const),
  )

/** Returns what a form has changed, or null for nothing, so that saving the event writes none of them. */
export const guestPermissionsPatch = (
  state: GuestPermissions,
  baseline: GuestPermissions,
  offered: readonly GuestPermissionKey[],
): Partial<GuestPermissions> | null => {
  const changed = offered.filter(key => state[key] !== baseline[key])
  return changed.length > 0 ? pickOfferedGuestPermissions(state, changed) : null
}

/**
 * Whether the user can save this choice for new events ("set"), or forget the saved one, which it equals
 * ("clear").
 */
export const guestPermissionDefaultAction = (
  state: GuestPermissions,
  saved: Partial<GuestPermissions> | undefined,
  offered: readonly GuestPermissionKey[],
): 'none' | 'set' | 'clear' => {
  const defaults = effectiveGuestPermissionDefaults(saved)
  if (guestPermissionsPatch(state, defaults, offered)) return 'set'
  return isProviderDefaultGuestPermissions(defaults, offered) ? 'none' : 'clear'
}

/** Returns the key of an account's saved defaults, or an empty text when its provider has none to save. */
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

/** Returns null when nothing differs from the provider's defaults. */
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
