// What all files of the to-do feed share: its state, and the store of the shell.

import { shallowReactive } from 'vue'
import type { ActionFile, BuiltOn } from '#renderer/core/join-actions.ts'
import { useNativeAgentShellStore } from '../../agent-shell-store.ts'
import { createFeedState } from './state.ts'

export const createFeedContext = () => ({
  state: shallowReactive(createFeedState()),
  /** Contains the to-dos and the user's categories. */
  shell: useNativeAgentShellStore(),
})

/**
 * For a file that uses the actions of another one. For example, `FeedContext<typeof sections>` gives access to those of
 * `sections`.
 */
export type FeedContext<Files extends ActionFile = never> = BuiltOn<
  ReturnType<typeof createFeedContext>,
  Files
>
