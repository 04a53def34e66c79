import { computed } from 'vue'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import { readDogfoodPref, setDogfoodPref } from '#renderer/core/preferences/dogfood-preferences.ts'

const PREFERENCE = 'vedovud-send-check-enabled'

/** Whether messages are reviewed before they are sent. The main process decides this for itself as well. */
export const useSendCheckFeature = () => {
  const internalUser = useInternalUser()
  const preference = computed({
    get: () => readDogfoodPref(PREFERENCE),
    set: isEnabled => void setDogfoodPref(PREFERENCE, isEnabled),
  })
  return {
    /** The user's own switch. It is on until they switch it off, and has an effect only for internal users. */
    preference,
    enabled: computed(() => internalUser.dogfoodLoaded && internalUser.isDogfood && preference.value),
  }
}
