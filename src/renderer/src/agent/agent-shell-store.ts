// What a window shows of the agent around a conversation: the home or a chat with its files, the to-dos and the past
// conversations. `shell/state.ts` says what it holds, and each of the other files adds its actions.

import { defineStore } from 'pinia'
import { toRef, toRefs } from 'vue'
import { joinActions } from '#renderer/core/join-actions.ts'
import { changeRecents } from './shell/change-recents.ts'
import { chat } from './shell/chat.ts'
import { chatFiles } from './shell/chat-files.ts'
import { createShellContext } from './shell/context.ts'
import { onScreen } from './shell/on-screen.ts'
import { recents } from './shell/recents.ts'
import { sidePane } from './shell/side-pane.ts'
import { todos } from './shell/todos.ts'

export const useNativeAgentShellStore = defineStore('nativeAgentShell', () => {
  const store = createShellContext()
  const actions = joinActions(store, [chatFiles, sidePane, chat, todos, recents, changeRecents, onScreen])
  return {
    ...toRefs(store.state),
    sessionKey: toRef(store.generations, 'sessionKey'),
    isGenerating: store.isGenerating,
    ...actions,
    fence: store.user.fence,
    showToast: store.user.showToast,
    prepareFailure: store.user.prepareFailure,
    /** Clears everything, as a sign-out does. */
    reset: store.user.end,
  }
})
