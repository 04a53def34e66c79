// Decides whether the to-do list shows, or which message replaces it.

import { computed } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { FeedContext } from './context.ts'
import type { sections } from './sections.ts'

export const listState = ({ state, shell, actions }: FeedContext<typeof sections>) => {
  /** "ready" shows the list. Every other value stands for a message. */
  const todosFeedState = computed(() => {
    if (actions.todoSections.value.length > 0) return 'ready'
    // The list may be empty only because the server still has to learn from the user's mail.
    if (state.initializing || state.coldStartStatusPending) return 'loading'
    if (shell.todosRefreshState === 'unavailable' || shell.todosSource === 'unavailable') return 'unavailable'
    // The empty list may be an old one from this device.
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
    /** The first answer is still on its way. */
    todosLoading: computed(() => todosFeedState.value === 'loading'),
    todosFeedState,
    /** The heading and text that replace the list. Empty while there is a list or it is loading. */
    todosFallbackTitle: textFor('Title'),
    todosFallbackLabel: textFor('Body'),
  }
}
