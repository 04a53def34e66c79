import { shallowReactive } from 'vue'
import { useNativeAgentShellStore } from '../../agent-shell-store.ts'
import type { FeedOperations } from './operations.ts'
import { createFeedState } from './state.ts'

export const createFeedContext = () => ({
  state: shallowReactive(createFeedState()),
  /** Has the to-dos and the user's categories. */
  shell: useNativeAgentShellStore(),
})

/** `FeedContext<'closePreview'>` may call that operation of another file, once the feed is set up. */
export type FeedContext<Needed extends keyof FeedOperations = never> = ReturnType<typeof createFeedContext> &
  Readonly<{ actions: Pick<FeedOperations, Needed> }>
