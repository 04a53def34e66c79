// Features that internal users can switch for themselves. All are off until the stored choices are known.

import { shallowRef } from 'vue'
import {
  DOGFOOD_PREF_KEYS,
  type DogfoodPrefKey,
  type DogfoodPrefs,
  resolveDogfoodPref,
} from '#shared/config/preference-keys.ts'
import { callMainPlain } from '../bridge.ts'
import { writePreference } from './write-preference.ts'

const prefs = shallowRef<DogfoodPrefs>({})
let loading: Promise<void> | undefined

export const readDogfoodPref = (key: DogfoodPrefKey): boolean => prefs.value[key] === true

/** Loads once for the life of the window. */
export const loadDogfoodPrefs = (): Promise<void> => {
  loading ??= load()
  return loading
}

export const setDogfoodPref = async (key: DogfoodPrefKey, value: boolean): Promise<boolean> => {
  const isStored = await writePreference('dogfoodPrefs', main => main.config?.setDogfoodPref(key, value))
  if (isStored) prefs.value = { ...prefs.value, [key]: value }
  return isStored
}

const load = async (): Promise<void> => {
  const former = readFormerPrefs()
  const answer = await callMainPlain(main => main.config?.getDogfoodPrefs())
  const stored = answer.success ? answer.data : {}
  const known = { ...former, ...stored, ...prefs.value }
  prefs.value = Object.fromEntries(DOGFOOD_PREF_KEYS.map(key => [key, resolveDogfoodPref(known, key)]))

  // The former choices never replace newer ones that just could not be read.
  if (!answer.success) return
  const moving = DOGFOOD_PREF_KEYS.filter(key => key in former && !(key in stored))
  // One that fails is tried again at the next start.
  await Promise.all(
    moving.map(key => callMainPlain(main => main.config?.setDogfoodPref(key, known[key] === true))),
  )
}

/** Earlier versions kept the choices in the window's own storage. */
const readFormerPrefs = (): DogfoodPrefs => {
  const entries = DOGFOOD_PREF_KEYS.map(key => [key, localStorage.getItem(key)] as const)
  return Object.fromEntries(
    entries
      .filter(([, text]) => text === 'true' || text === 'false')
      .map(([key, text]) => [key, text === 'true']),
  )
}
