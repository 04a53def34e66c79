// Reads the skills again and again while the assistant works out for which mail one of them runs.

import { computed, watch } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { useEmailBrainStore } from '../brain-store.ts'

const WAITS_MS = [2000, 4000, 8000, 15_000, 30_000]

/** Starts this for the calling component, and ends with it or at sign-out. */
export const useTriggerRefresh = (refreshSkills: () => Promise<void>): void => {
  const brain = useEmailBrainStore()
  const user = useUserScope()
  const generating = computed(() =>
    (brain.skillsCache ?? []).flatMap(({ slug, triggerSummaryStatus }) =>
      triggerSummaryStatus === 'generating' ? [slug] : [],
    ),
  )
  const wait = (ms: number) => new Promise<void>(resolve => void user.setTimeout(resolve, ms))
  let refreshing: Promise<void> | null = null
  /** Reads all skills. Overlapping calls share one request. */
  const refreshTogether = (): Promise<void> => {
    refreshing ??= refreshSkills().finally(() => {
      refreshing = null
    })
    return refreshing
  }

  const follow = async (slug: string): Promise<void> => {
    const isLatest = user.fenceLatest(slug)
    for (const waitMs of WAITS_MS) {
      await wait(waitMs)
      await refreshTogether()
      if (!isLatest() || !generating.value.includes(slug)) return
    }
    // It is not known whether the server is still working on it, so its last answer is shown as the condition.
    brain.updateCachedSkill(slug, { triggerSummaryStatus: 'ready' })
  }

  watch(
    generating,
    (slugs, before = []) => {
      for (const slug of slugs) if (!before.includes(slug)) void follow(slug)
    },
    { immediate: true },
  )
}
