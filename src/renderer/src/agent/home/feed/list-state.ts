// Whether there is a list to show, and what is said in its place.

import { computed } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { FeedContext } from './context.ts'
import type { sections } from './sections.ts'

export const listState = ({ state, shell, actions }: FeedContext<typeof sections>) => {
  /** What stands in place of the list; "ready" is the list itself. */
  const todosFeedState = computed(() => {
    if (actions.todoSections.value.length > 0) return 'ready'
    // There may be no to-dos yet because the server still has to learn from the user's mail.
    if (state.initializing || state.coldStartStatusPending) return 'loading'
    if (shell.todosRefreshState === 'unavailable' || shell.todosSource === 'unavailable') return 'unavailable'
    // The device may hold an old, empty list.
    return shell.todosRefreshState === 'loading' || shell.todosSource === 'loading' ? 'loading' : 'empty'
  })
  const textFor = (part: 'Title' | 'Body') =>
    computed(() => {
      const state = todosFeedState.value
      return state === 'empty' || state === 'unavailable' ? i18n.global.t(`agent.home.${state}${part}`) : ''
    })

  return {
    todos: computed(() => shell.todos),
    todosSource: computed(() => shell.todosSource),
    /** Nothing to show yet, and an answer is on its way. */
    todosLoading: computed(() => todosFeedState.value === 'loading'),
    todosFeedState,
    /** What stands in place of a list: a heading and a text. Empty while there is a list, or it loads. */
    todosFallbackTitle: textFor('Title'),
    todosFallbackLabel: textFor('Body'),
  }
}
