import { computed, shallowRef } from 'vue'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { LibrarySkillCard } from '#shared/types/email-brain.ts'
import { useEmailBrainStore } from '../brain-store.ts'

const log = getLogger('Brain')

/** Loads the published skills. When they cannot be read, the user sees those that were there before. */
export const useCatalogue = () => {
  const brain = useEmailBrainStore()
  const user = useUserScope()
  const cards = shallowRef<readonly LibrarySkillCard[]>([])

  return {
    /** The skills that the user does not have. */
    recommended: computed(() => {
      const ownSlugs = new Set(brain.skillsCache?.map(({ slug }) => slug))
      return cards.value.filter(({ slug, installed }) => !installed && !ownSlugs.has(slug))
    }),
    async loadCatalogue(): Promise<void> {
      const isLatest = user.fenceLatest('catalogue')
      try {
        const loaded = await brain.getLibrarySkills()
        if (isLatest()) cards.value = loaded
      } catch (error) {
        log.warn(`[Brain] Catalogue not loaded reason:${messageOf(error)}`)
      }
    },
  }
}
