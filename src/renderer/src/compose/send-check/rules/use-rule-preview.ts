// Asks whether one rule applies to one message. An answer is dropped once the rule or the message changes.

import { computed, onScopeDispose, shallowReactive, toRefs, watch } from 'vue'
import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { DEFAULT_SEND_CHECK_MODEL } from '#shared/send-check/constants.ts'
import {
  parseSendCheckRulePreviewRequest,
  parseSendCheckRulePreviewResult,
  type SendCheckRulePreviewRequest,
  type SendCheckRulePreviewResult,
} from '#shared/send-check/rules.ts'
import { sendCheckTelemetry } from '../telemetry.ts'

/**
 * Ties one preview at a time to the rule and message that readRequest returns. A new request, a
 * sign-out, another login endpoint or the end of the scope drops both the answer and a running
 * preview.
 */
export const useSendCheckRulePreview = (readRequest: () => SendCheckRulePreviewRequest) => {
  const state = shallowReactive({
    busy: false,
    result: null as SendCheckRulePreviewResult | null,
    error: null as 'tooLarge' | 'error' | null,
  })
  // Null while the request does not parse, which makes valid false and run do nothing.
  const payload = computed(() => parseOrNull(parseSendCheckRulePreviewRequest, readRequest()))
  // The id of the running preview, or null. An answer counts only if its id is still here when it
  // arrives.
  let activeId: string | null = null

  const invalidate = (): void => {
    const abandoned = activeId
    activeId = null
    // Only a preview that was still running is cancelled and reported as failed; dropping a
    // finished answer is no failure.
    if (abandoned) {
      void callMain(main => main.sendCheck?.cancel(abandoned))
      sendCheckTelemetry('rule_preview_failed')
    }
    Object.assign(state, { busy: false, result: null, error: null })
  }

  // Synchronous, because an answer may arrive right after the change.
  watch(() => JSON.stringify(readRequest()), invalidate, { flush: 'sync' })
  listenToMain(main => main.auth?.onLoggedOut(invalidate))
  listenToMain(main => main.auth?.onLoginEndpointChanged(invalidate))
  onScopeDispose(invalidate)

  return {
    ...toRefs(state),
    valid: computed(() => payload.value !== null),

    async run(): Promise<void> {
      const { value: request } = payload
      if (state.busy || !request) return
      const id = crypto.randomUUID()
      activeId = id
      Object.assign(state, { busy: true, result: null, error: null })
      sendCheckTelemetry('rule_preview_started', { model: DEFAULT_SEND_CHECK_MODEL })
      const answer = await callMain(main => main.sendCheck?.previewRule(id, request))
      // The preview was abandoned meanwhile. The state is already reset and the failure reported,
      // and a newer preview may be running, so nothing may be written here.
      if (activeId !== id) return
      activeId = null
      state.busy = false
      // A successful answer that does not parse becomes null and goes on to the error below.
      state.result = answer.success ? parseOrNull(parseSendCheckRulePreviewResult, answer.data) : null
      if (state.result) {
        const { model, durationMs } = state.result
        sendCheckTelemetry('rule_preview_succeeded', { model, duration_ms: durationMs })
        return
      }
      const isTooLarge = !answer.success && answer.error.message === 'send_check_preview_too_large'
      state.error = isTooLarge ? 'tooLarge' : 'error'
      sendCheckTelemetry('rule_preview_failed', { reason: state.error })
    },
  }
}

const parseOrNull = <Value>(parse: (value: unknown) => Value, value: unknown): Value | null => {
  try {
    return parse(value)
  } catch {
    return null
  }
}
