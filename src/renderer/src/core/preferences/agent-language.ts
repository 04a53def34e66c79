// The language in which the assistant writes. The server keeps it, and each window asks once.

import { defineStore } from 'pinia'
import { toRefs } from 'vue'
import { callMainPlain, listenToMain } from '../bridge.ts'
import { getLogger } from '../logger.ts'
import { useUserScope } from '../user-scope.ts'

const log = getLogger('AgentLanguage')

/** What the server calls a language that nobody has chosen. */
const UNCHOSEN = 'default'

export const useAgentLanguage = defineStore('agentLanguage', () => {
  const user = useUserScope()
  const state = user.state(() => ({ agentLanguage: '', source: '', loaded: false }))
  const activity = user.state(() => ({ load: null as Promise<void> | null }))
  // These only rise. An answer counts only while nothing newer has come.
  let latest = 0
  let epoch = 0
  user.onSignOut(() => {
    latest += 1
    epoch += 1
  })
  // Another endpoint is another server, with settings of its own.
  listenToMain(main => main.auth?.onLoginEndpointChanged(user.end))

  const load = async (): Promise<void> => {
    const request = ++latest
    const answer = await callMainPlain(main => main.agentLanguage?.get())
    if (request !== latest) return
    activity.load = null
    if (!answer.success) return log.warn('[AgentLanguage] load failed', answer.error)
    const { agentLanguage, source = '' } = answer.data
    if (agentLanguage) Object.assign(state, { agentLanguage, source })
    state.loaded = true
  }

  const refresh = (): Promise<void> => {
    state.loaded = false
    activity.load = load()
    return activity.load
  }

  return {
    ...toRefs(state),
    refresh,
    async ensureLoaded(): Promise<void> {
      if (!state.loaded) await (activity.load ?? refresh())
    },
    /** Takes over a language that the caller has from the server. A load that is under way does not replace it. */
    setLanguage(agentLanguage: string, source: string): void {
      if (!agentLanguage) return
      latest += 1
      Object.assign(state, { agentLanguage, source, loaded: true })
    },
    /** Returns the language, or an empty text while it is unknown. */
    currentLanguage: () => state.agentLanguage,
    /** Returns the language in which the assistant writes: that of the UI until the user has chosen another. */
    contentLanguage: (uiLanguage: string): string =>
      state.agentLanguage && state.source && state.source !== UNCHOSEN ? state.agentLanguage : uiLanguage,
    /**
     * A number that changes with the user. Read it before a request of your own: if it has changed since, the answer
     * belongs to somebody else.
     */
    resetEpoch: () => epoch,
    reset: user.end,
  }
})
