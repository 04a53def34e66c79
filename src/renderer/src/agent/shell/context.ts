// What every file of the shell's store gets: its state, and how it ends with the user.

import { shallowReactive } from 'vue'
import type { ActionFile, BuiltOn } from '#renderer/core/join-actions.ts'
import { keepUnchangedFields } from '#renderer/core/keep-unchanged.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { createGenerations, createInternalState, createShellState } from './state.ts'

/** `ShellContext<typeof chatFiles>` is for a file that builds on that one, and calls its actions. */
export type ShellContext<Files extends ActionFile = never> = BuiltOn<
  ReturnType<typeof createShellContext>,
  Files
>

export const createShellContext = () => {
  const user = useUserScope()
  const generations = shallowReactive(createGenerations())
  const state = keepUnchangedFields(user.state(createShellState))
  user.onSignOut(() => {
    for (const name of Object.keys(generations) as (keyof typeof generations)[]) generations[name]++
  })
  return {
    user,
    state,
    internal: user.state(createInternalState),
    generations,
    log: getLogger('NativeAgentShellStore'),
    /** Whether the agent works in that conversation. */
    isGenerating: (projectId: string): boolean => state.generatingProjectIds.has(projectId),
  }
}
