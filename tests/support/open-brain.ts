import { describePersona } from '#local-backend/ai/brain/persona.ts'
import type { BrainTiming } from '#main/ai/brain/context.ts'
import { createEmailBrainService } from '#main/ai/brain/service.ts'
import { afterUse } from './after-use.ts'
import { openMailApi } from './open-mail-api.ts'
import { temporaryFolder } from './temporary-folder.ts'
import { waitFor } from './wait-for.ts'

const EVENTS = ['updated', 'refreshState', 'rebuildState', 'learningToast'] as const

/**
 * Opens the service for what the assistant has learned, with real files and a backend. `start` does what a start of the
 * application does.
 */
export const openBrain = async (timing: Partial<BrainTiming> = {}) => {
  const { backend, auth, environment } = await openMailApi({ messagesPerMailbox: 1 })
  const userDataPath = temporaryFolder()
  const start = (userId = 'ada') => {
    const brain = createEmailBrainService({ auth, environment, userDataPath, timing })
    const heard: unknown[][] = []
    let isRefreshing = false
    for (const name of EVENTS)
      brain.events.on(name, (...payload: unknown[]) => void heard.push([name, ...payload]))
    brain.events.on('refreshState', ({ refreshing }) => {
      isRefreshing = refreshing
    })
    afterUse(brain.stop)
    brain.startForUser(userId)
    return {
      ...brain,
      heard,
      /** Returns the texts and ids in one section of the device's copy. */
      async readItems(sectionId = 'how-you-write') {
        const { persona } = await brain.getCached()
        const sections = (persona?.profile?.sections ?? []) as readonly Section[]
        const section = sections.find(({ id }) => id === sectionId)
        return section?.rows ?? section?.cards ?? []
      },
      /** Waits for the last refresh, because one can follow another. */
      untilRefreshed: () => waitFor('the last refresh to end', () => !isRefreshing),
    }
  }
  return { backend, start, userDataPath, describe: () => describePersona(backend.store) }
}

type Section = Readonly<Record<'rows' | 'cards', readonly Item[]> & { id: string }>
type Item = Readonly<Record<string, unknown>>
