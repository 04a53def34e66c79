// How much of the user's mail this device keeps, and a way to delete it and load it again.

import { ref } from 'vue'
import { callMainPlain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'

const log = getLogger('Settings')

export const useLocalCache = () => {
  const cacheSizeBytes = ref(0)
  const cacheClearing = ref(false)
  /** The message key of the error. */
  const cacheClearError = ref<string | null>(null)
  // Numbers the size requests, so that a late answer can be recognised.
  let lastRequest = 0

  const refreshCacheSize = async (): Promise<void> => {
    const request = ++lastRequest
    const answer = await callMainPlain(main => main.cache?.getLocalSize())
    if (!answer.success) log.warn('[Settings] cache.getLocalSize failed', answer.error)
    // If requests 1 and 2 overlap, the answer to 1 is dropped even when it arrives last. A failure
    // of the newest request shows 0 instead of an outdated size.
    if (request === lastRequest) cacheSizeBytes.value = answer.success ? answer.data : 0
  }

  return {
    cacheSizeBytes,
    cacheClearing,
    cacheClearError,
    refreshCacheSize,
    async onClearCache(): Promise<void> {
      if (cacheClearing.value) return
      cacheClearing.value = true
      cacheClearError.value = null
      const answer = await callMainPlain(main => main.cache?.clearLocal())
      if (!answer.success) log.warn('[Settings] cache.clearLocal failed', answer.error)
      // A call can succeed and still answer with a falsy value, which counts as a failure too.
      if (!answer.success || !answer.data) cacheClearError.value = 'settings.general.clearCacheFailed'
      // Also runs after a failure. The busy flag stays set until the new size is known.
      await refreshCacheSize()
      cacheClearing.value = false
    },
  }
}

export type LocalCache = ReturnType<typeof useLocalCache>
