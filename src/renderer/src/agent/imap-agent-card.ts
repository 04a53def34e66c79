// Joins the card with which the agent asks for a mailbox to the form that connects it. The outcome of each card stays
// for as long as the window, so that a card that is drawn again still shows it.

import { defineStore } from 'pinia'
import { ref, shallowRef } from 'vue'
import type { ImapAgentCardTarget } from '#renderer/core/shell-requests.ts'
import { isRecord, textOf } from '#shared/outside-values.ts'

const OUTCOMES = ['connected', 'skipped', 'failed'] as const

export type ImapCardState = Readonly<{
  outcome: (typeof OUTCOMES)[number]
  /** How the attempt has failed, for the agent. */
  facts?: string
}>

export type ImapCardResult = Readonly<{
  callId: string
  /** "closed": the form has ended without an outcome, and the card still waits for one. */
  outcome: ImapCardState['outcome'] | 'closed'
  facts?: string
}>

const keyOf = (callId: string): string => `vedovud.imapCard.${callId}`

export const loadImapCardState = (callId: string): ImapCardState | null => {
  const stored = callId && sessionStorage.getItem(keyOf(callId))
  if (!stored) return null
  try {
    const state: unknown = JSON.parse(stored)
    const outcome = isRecord(state) && OUTCOMES.find(known => known === state.outcome)
    if (!outcome) return null
    const facts = textOf(state.facts)
    return { outcome, ...(facts && { facts }) }
  } catch {
    // The card is then drawn as one that nobody has answered.
    return null
  }
}

/** A mailbox that is connected stays so, whatever is reported later. */
const record = ({ callId, outcome, facts }: ImapCardResult): void => {
  if (outcome === 'closed') return
  const known = loadImapCardState(callId)?.outcome
  if (known && (known === 'connected' || outcome !== 'connected')) return
  sessionStorage.setItem(keyOf(callId), JSON.stringify({ outcome, ...(facts && { facts }) }))
}

export const useImapAgentCardStore = defineStore('imapAgentCard', () => {
  // Whoever watches a count also notices the same request or result a second time.
  const openNonce = ref(0)
  const openTarget = shallowRef<ImapAgentCardTarget | null>(null)
  const resultNonce = ref(0)
  const lastResult = shallowRef<ImapCardResult | null>(null)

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
