// Tracks the conversations that are on screen, because they never count as unread.

import { computed } from 'vue'
import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import type { ShellContext } from './context.ts'
import type { recents } from './recents.ts'

export const onScreen = ({ state, actions }: ShellContext<typeof recents>) => {
  const onScreenProjectIds = computed<ReadonlySet<string>>(() => new Set(state.onScreenProjects.values()))
  const isOnScreen = (projectId: string): boolean => onScreenProjectIds.value.has(projectId)

  /** Marks conversations as viewed, and updates the number of unread ones. */
  const stampViewed = async (...projectIds: readonly string[]): Promise<void> => {
    await Promise.all(
      projectIds.map(projectId => callMain(main => main.nativeAgent?.stampViewed({ projectId }))),
    )
    await actions.readCachedRecents()
  }

  listenToMain(main =>
    main.nativeAgent?.onConversationEnded(
      ({ projectId }) => void stampViewed(...(isOnScreen(projectId) ? [projectId] : [])),
    ),
  )

  return {
    isOnScreen,
    /** `surface` is the unique name of a part of the window that shows conversations. */
    setOnScreenProject(surface: string, projectId: string | null): void {
      const before = state.onScreenProjects.get(surface) ?? null
      if (before === projectId) return
      const others = [...state.onScreenProjects].filter(([name]) => name !== surface)
      state.onScreenProjects = new Map(projectId ? [...others, [surface, projectId]] : others)
      void stampViewed(...[before, projectId].filter(id => id !== null))
    },
  }
}
