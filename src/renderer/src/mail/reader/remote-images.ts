/*
 * Records for each message key whether pictures were blocked in its body or description, and
 * derives from the current key whether to show the notice and whether to load pictures.
 */
import { computed, shallowReactive, shallowRef } from 'vue'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { useAllowedPictures } from '../allowed-pictures.ts'

type BlockedFlags = Readonly<{ body: boolean; description: boolean }>

/** Tracks the messages with blocked pictures, and those for which the user has allowed them in this panel. */
export const useRemoteImages = (shownKey: () => string) => {
  const hasBlockedImages = shallowRef<ReadonlyMap<string, BlockedFlags>>(new Map())
  const allowedPictures = useAllowedPictures()
  const allowedKeys = shallowReactive(new Set<string>())

  const onBlockedImages = (key: string, source: keyof BlockedFlags, isBlocked: boolean): void => {
    // An empty key names no message, so nothing is recorded.
    if (!key) return
    const entries = new Map(hasBlockedImages.value)
    // The other source keeps its flag: if the body was blocked and the description reports false,
    // the entry stays. It goes once both are false.
    const flags = { body: false, description: false, ...entries.get(key), [source]: isBlocked }
    if (flags.body || flags.description) entries.set(key, flags)
    else entries.delete(key)
    // A shallow ref reacts only to a new map, not to changes inside the old one.
    hasBlockedImages.value = entries
  }

  return {
    onBlockedImages,
    isNoticeShown: computed(() => hasBlockedImages.value.has(shownKey())),
    loadRemoteImages: computed(() => appPreferences.autoLoadRemoteImages || allowedKeys.has(shownKey())),
    allowRemoteImages(): void {
      allowedKeys.add(shownKey())
      allowedPictures.allow(shownKey())
    },
  }
}
