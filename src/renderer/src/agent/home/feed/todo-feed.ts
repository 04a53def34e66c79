// The to-do feed of the agent's home, which exists from the moment the home opens until it closes. `state.ts` describes its
// state, and each of the other files adds some actions.

import { tryOnScopeDispose } from '@vueuse/core'
import { proxyRefs, toRefs } from 'vue'
import { joinActions } from '#renderer/core/join-actions.ts'
import { clearSection } from './clear-section.ts'
import { coldStart } from './cold-start.ts'
import { coldStartTexts } from './cold-start-texts.ts'
import { createFeedContext } from './context.ts'
import { feedClock } from './feed-clock.ts'
import { invitationEvents } from './invitation-events.ts'
import { lifecycle } from './lifecycle.ts'
import { listState } from './list-state.ts'
import { meetings } from './meetings.ts'
import { navigation } from './navigation.ts'
import { preview } from './preview.ts'
import { rowTexts } from './row-texts.ts'
import { sections } from './sections.ts'
import { subgroups } from './subgroups.ts'
import { todoActions } from './todo-actions.ts'
import { todoPills } from './todo-pills.ts'

export const useNativeAgentHome = () => {
  const feed = createFeedContext()
  const actions = joinActions(feed, [
    // The list.
    sections,
    rowTexts,
    subgroups,
    listState,

    // Actions for to-dos.
    navigation,
    todoActions,
    clearSection,
    todoPills,
    preview,

    meetings,
    invitationEvents,
    feedClock,

    // The cold start.
    coldStart,
    coldStartTexts,

    lifecycle,
  ])
  tryOnScopeDispose(actions.dispose)
  return proxyRefs({ ...toRefs(feed.state), ...actions })
}

/** Refs are unwrapped as in a store, so do not destructure the object. */
export type AgentHomeFeed = ReturnType<typeof useNativeAgentHome>
