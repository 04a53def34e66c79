// Connects the cards with which the agent asks for an IMAP account to the form that adds it. The outcome of each card is kept
// as long as the window, so that a redrawn card still shows it.

import { defineStore } from 'pinia'
import { ref, shallowRef } from 'vue'
import type { ImapAgentCardTarget } from '#renderer/core/shell-requests.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import {
  forgetCards,
  type ImapCardState,
  imapCardState,
  loadImapCardState,
  persistImapCardState,
} from './cards/card-records.ts'

export type ImapCardResult = Readonly<{
  callId: string
  /** "closed": the form was closed without an outcome, so the card is still waiting. */
  outcome: ImapCardState['outcome'] | 'closed'
  facts?: string
}>

/** Once an account is connected, later reports cannot change that. */
const record = ({ callId, outcome, facts }: ImapCardResult): void => {
  if (outcome === 'closed') return
  const known = loadImapCardState(callId)?.outcome
  if (known && (known === 'connected' || outcome !== 'connected')) return
  persistImapCardState(callId, imapCardState(outcome, facts))
}

export const useImapAgentCardStore = defineStore('imapAgentCard', () => {
  // The counters let watchers notice when the same request or result occurs again.
  const openNonce = ref(0)
  const openTarget = shallowRef<ImapAgentCardTarget | null>(null)
  const resultNonce = ref(0)
  const lastResult = shallowRef<ImapCardResult | null>(null)

  useUserScope().onSignOut(() => {
    openTarget.value = null
    lastResult.value = null
    forgetCards()
  })

  return {
    openNonce,
    openTarget,
    resultNonce,
    lastResult,
    requestOpen({ callId, prefill }: ImapAgentCardTarget): void {
      openTarget.value = { callId, prefill: { ...prefill } }
      openNonce.value++
    },
    resolve(result: ImapCardResult): void {
      record(result)
      lastResult.value = { ...result }
      resultNonce.value++
    },
  }
})
