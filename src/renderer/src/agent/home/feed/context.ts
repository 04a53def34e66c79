import { shallowReactive } from 'vue'
import type { ActionFile, BuiltOn } from '#renderer/core/join-actions.ts'
import { useNativeAgentShellStore } from '../../agent-shell-store.ts'
import { createFeedState } from './state.ts'

export const createFeedContext = () => ({
  state: shallowReactive(createFeedState()),
  /** Has the to-dos and the user's categories. */
  shell: useNativeAgentShellStore(),
})

/** `FeedContext<typeof sections>` is for a file that builds on that one, and calls its actions. */
export type FeedContext<Files extends ActionFile = never> = BuiltOn<
  ReturnType<typeof createFeedContext>,
  Files
>
