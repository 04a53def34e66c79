// What all files of the shell's store share: its state, and the scope of the current user.

import { shallowReactive } from 'vue'
import type { ActionFile, BuiltOn } from '#renderer/core/join-actions.ts'
import { keepUnchangedFields } from '#renderer/core/keep-unchanged.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { createGenerations, createInternalState, createShellState } from './state.ts'

/**
 * For a file that uses the actions of another one. For example, `ShellContext<typeof chatFiles>` gives access to those of
 * `chatFiles`.
 */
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
    /** Whether the agent is working in this conversation. */
    isGenerating: (projectId: string): boolean => state.generatingProjectIds.has(projectId),
  }
}
