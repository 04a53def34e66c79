import { type ComputedRef, computed, type WritableComputedRef } from 'vue'
import type { DogfoodPrefKey } from '#shared/config/preference-keys.ts'
import { useInternalUser } from './internal-user.ts'
import { readDogfoodPref, setDogfoodPref } from './preferences/dogfood-preferences.ts'

type InternalFeature = Readonly<{
  isEnabled: ComputedRef<boolean>
  /** The user's own switch. Only people who work on the product can turn it on. */
  preference: WritableComputedRef<boolean>
}>

/** A feature for people who work on the product, while they have it switched on. */
export const useInternalFeature = (key: DogfoodPrefKey): InternalFeature => {
  const user = useInternalUser()
  const isInternalUser = () => user.dogfoodLoaded && user.isDogfood
  const preference = computed({
    get: () => readDogfoodPref(key),
    set(isOn) {
      if (!isOn || isInternalUser()) void setDogfoodPref(key, isOn)
    },
  })
  return { isEnabled: computed(() => isInternalUser() && preference.value), preference }
}
