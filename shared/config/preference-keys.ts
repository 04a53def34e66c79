/** Preferences with which internal users switch features for themselves. */
export const DOGFOOD_PREF_KEYS = [
  'vedovud-agent-model-selector-enabled',
  'vedovud-dezarud-agent-enabled',
  'vedovud-email-automations-enabled',
  'vedovud-send-check-enabled',
  'vedovud-mail-templates-enabled',
] as const

export type DogfoodPrefKey = (typeof DOGFOOD_PREF_KEYS)[number]

export type DogfoodPrefs = Readonly<Partial<Record<DogfoodPrefKey, boolean>>>

export const isDogfoodPrefKey = (value: unknown): value is DogfoodPrefKey =>
  DOGFOOD_PREF_KEYS.some(key => key === value)

/** A feature is on unless the user has switched it off. */
export const resolveDogfoodPref = (stored: DogfoodPrefs, key: DogfoodPrefKey): boolean =>
  stored[key] !== false
