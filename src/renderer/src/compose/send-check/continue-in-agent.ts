// Hands a review over to the agent, for a host that has one. The agent reads the draft where it is stored, so the host
// saves it first.

import { onScopeDispose, ref, watch } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { SendCheckDraftReference } from '../saved-draft-reference.ts'
import { buildSendCheckAgentHandoff } from './agent-handoff.ts'
import type { createComposerCheck } from './composer-check.ts'

const DRAFT_TIMEOUT_MS = 15_000
/**
 * The catch in `continueSendCheckInAgent` compares the abort reason with this one instance, so a
 * timeout counts as a failure while another abort ends silently.
 */
const TIMED_OUT = new Error('Send check handoff timed out')

type PrepareDraft = (signal: AbortSignal) => Promise<SendCheckDraftReference>

export const createSendCheckAgentHandoff = (composer: ComposerContext<typeof createComposerCheck>) => {
  const { inputs, emit, log, actions } = composer
  const isBusy = ref(false)
  const hasFailed = ref(false)
  // Not null from the start of a handoff until its `finally`, which keeps a second call from
  // starting beside the first.
  let current: AbortController | null = null

  /** Gives up when nobody waits for the draft any more. */
  const abandon = (): void => current?.abort(new Error('Send check handoff aborted'))
  watch(
    () => actions.sendCheck.dialogVisible,
    isVisible => {
      // Sync flush aborts at the moment the dialog closes, before a draft that has just arrived
      // can be handed over.
      if (isVisible) hasFailed.value = false
      else abandon()
    },
    { flush: 'sync' },
  )
  onScopeDispose(abandon)

  const handOver = (draft: SendCheckDraftReference): void => {
    const { sendCheck } = actions
    // Staleness and result go into the handoff before `cancel` ends the review they are read from.
    const isStale = !sendCheck.stillCurrent()
    const handoff = buildSendCheckAgentHandoff(draft, sendCheck.result, isStale, key => i18n.global.t(key))
    sendCheck.cancel()
    emit('continue-in-agent', handoff)
  }

  return {
    sendCheckHandoffBusy: isBusy,
    sendCheckHandoffFailed: hasFailed,

    async continueSendCheckInAgent(): Promise<void> {
      const { allowAgentHandoff, prepareSendCheckDraft } = inputs
      if (!allowAgentHandoff || !prepareSendCheckDraft || !actions.sendCheckEnabled.value || current) return
      const controller = new AbortController()
      const { signal } = controller
      current = controller
      isBusy.value = true
      hasFailed.value = false
      try {
        const draft = await prepareInTime(prepareSendCheckDraft, controller)
        // The draft can win the race and the dialog still close before this line runs, so the
        // signal is asked once more.
        signal.throwIfAborted()
        handOver(draft)
      } catch (error) {
        // Looks at the signal's reason and not at `error`, since `prepare` may answer the abort
        // with an error of its own.
        if (signal.aborted && signal.reason !== TIMED_OUT) return
        log.warn(`Review not handed over reason:${messageOf(error)}`)
        hasFailed.value = true
      } finally {
        current = null
        isBusy.value = false
      }
    },
  }
}

/** Waits for the draft, but not longer than the signal allows, even if `prepare` ignores it. */
const prepareInTime = async (
  prepare: PrepareDraft,
  controller: AbortController,
): Promise<SendCheckDraftReference> => {
  const { signal } = controller
  // This promise can only reject, so it ends the race without ever supplying a draft.
  const aborted = Promise.withResolvers<never>()
  const onAbort = () => aborted.reject(signal.reason)
  signal.addEventListener('abort', onAbort)
  // With a draft that takes 16 s, the abort at 15 s rejects the race with `TIMED_OUT`, and the
  // late draft is dropped.
  const timer = setTimeout(() => controller.abort(TIMED_OUT), DRAFT_TIMEOUT_MS)
  try {
    return await Promise.race([prepare(signal), aborted.promise])
  } finally {
    // A timer left running would abort the controller even after the draft had arrived in time.
    clearTimeout(timer)
    signal.removeEventListener('abort', onAbort)
  }
}
