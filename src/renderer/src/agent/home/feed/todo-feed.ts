// The to-dos of the agent's home, from the moment that it opens until it closes. `state.ts` says what the feed holds,
// and each of the other files adds its part.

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

    // What the user does with a to-do.
    navigation,
    todoActions,
    clearSection,
    todoPills,
    preview,

    meetings,
    invitationEvents,
    feedClock,

    // The first days, in which the server still learns from the user's mail.
    coldStart,
    coldStartTexts,

    lifecycle,
  ])
  tryOnScopeDispose(actions.dispose)
  return proxyRefs({ ...toRefs(feed.state), ...actions })
}

/** Refs are unwrapped, as on a store: do not destructure them. */
export type AgentHomeFeed = ReturnType<typeof useNativeAgentHome>
