// What every file of the shell's store gets: its state, and how it ends with the user.

import { shallowReactive } from 'vue'
import { keepUnchangedFields } from '#renderer/core/keep-unchanged.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { SharedActions } from './shared-actions.ts'
import { createGenerations, createInternalState, createShellState } from './state.ts'

/** `ShellContext<'refreshChatFiles'>` may call that action of another file, once the store is set up. */
export type ShellContext<Needed extends keyof SharedActions = never> = ReturnType<typeof createShellContext> &
  Readonly<{ actions: Pick<SharedActions, Needed> }>

export const createShellContext = () => {
  const user = useUserScope()
  const generations = shallowReactive(createGenerations())
  user.onSignOut(() => {
    for (const name of Object.keys(generations) as (keyof typeof generations)[]) generations[name]++
  })
  return {
    user,
    state: keepUnchangedFields(user.state(createShellState)),
    internal: user.state(createInternalState),
    generations,
    log: getLogger('NativeAgentShellStore'),
  }
}
