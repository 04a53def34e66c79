// Reviews the message of one composer. It sends nothing: its caller does, once `review` has returned true.

import { computed, onScopeDispose, type Ref, shallowReactive, shallowRef, toRef, watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { messageOf } from '#shared/outside-values.ts'
import { DEFAULT_SEND_CHECK_MODEL } from '#shared/send-check/constants.ts'
import { type SendCheckInput, shortenSendCheckLists } from '#shared/send-check/draft.ts'
import {
  SendCheckError,
  type SendCheckFailureReason,
  sendCheckReasonOfMessage,
} from '#shared/send-check/errors.ts'
import type { SendCheckResult } from '#shared/send-check/result.ts'
import type { IpcError } from '#shared/types/ipc-result.ts'
import { sendCheckFingerprint } from './input.ts'
import type { SendCheckIntent, SendCheckSession, SendCheckState } from './session-contract.ts'
import { sendCheckTelemetry } from './telemetry.ts'

/** `readVersion` tells about what is not in the input: the bytes of files and pictures. */
export const useSendCheck = (
  buildInput: () => SendCheckInput,
  enabled: Readonly<Ref<boolean>>,
  readVersion: () => string = () => '',
): SendCheckSession => {
  const state = shallowRef<SendCheckState>('idle')
  const intent = shallowRef<SendCheckIntent>('check')
  const outcome = shallowReactive({
    result: null as SendCheckResult | null,
    failureReason: null as SendCheckFailureReason | null,
    failureDetail: '',
  })
  /** Identifies the message as it was reviewed last. It is kept for the send that follows. */
  let fingerprint = ''
  let requestId: string | null = null
  /** A run that began under an older number changes nothing. */
  let epoch = 0
  let settleReview: ((mayBeSent: boolean) => void) | null = null

  const identify = (input: SendCheckInput): string => sendCheckFingerprint(input) + readVersion()

  const stillCurrent = (): boolean => {
    if (!enabled.value) return false
    try {
      return identify(buildInput()) === fingerprint
    } catch {
      // A message that cannot be read cannot be compared, and must not leave unchecked.
      return false
    }
  }

  const finish = (mayBeSent: boolean): void => {
    epoch += 1
    const abandoned = requestId
    requestId = null
    if (abandoned) void callMain(main => main.sendCheck?.cancel(abandoned))
    state.value = 'idle'
    settleReview?.(mayBeSent)
    settleReview = null
  }

  const becomeStale = (): void => {
    state.value = 'stale'
    sendCheckTelemetry('stale')
  }

  const fail = (error: unknown): void => {
    const isOfCheck = error instanceof SendCheckError
    const reason = isOfCheck ? error.reason : sendCheckReasonOfMessage(messageOf(error))
    requestId = null
    state.value = 'error'
    outcome.failureReason = reason
    outcome.failureDetail = isOfCheck ? describeAttempt(error) : ''
    sendCheckTelemetry('failed', { reason })
  }

  const succeed = (result: SendCheckResult): void => {
    const { model, durationMs, findings } = result
    outcome.result = result
    sendCheckTelemetry('succeeded', { model, findings: findings.length, duration_ms: durationMs })
    if (intent.value === 'send' && findings.length === 0) finish(true)
    else state.value = 'review'
  }

  const run = async (): Promise<void> => {
    if (!enabled.value) return finish(false)
    epoch += 1
    const ownEpoch = epoch
    Object.assign(outcome, { result: null, failureReason: null, failureDetail: '' })
    state.value = 'checking'
    try {
      const input = buildInput()
      fingerprint = identify(input)
      const id = crypto.randomUUID()
      requestId = id
      sendCheckTelemetry('started', { model: DEFAULT_SEND_CHECK_MODEL })
      const reviewed = shortenSendCheckLists(input)
      const answer = await callMain(main => main.sendCheck?.review(id, reviewed, DEFAULT_SEND_CHECK_MODEL))
      if (ownEpoch !== epoch) return
      requestId = null
      if (!stillCurrent()) becomeStale()
      else if (answer.success) succeed(answer.data)
      else fail(toSendCheckError(answer.error))
    } catch (error) {
      if (ownEpoch === epoch) fail(error)
    }
  }

  const cancel = (): void => {
    if (state.value !== 'idle') sendCheckTelemetry('dismissed')
    finish(false)
  }

  watch(enabled, isEnabled => isEnabled || cancel(), { flush: 'sync' })
  onScopeDispose(cancel)

  return {
    state,
    dialogVisible: computed(
      () => state.value !== 'idle' && !(state.value === 'checking' && intent.value === 'send'),
    ),
    result: toRef(outcome, 'result'),
    failureReason: toRef(outcome, 'failureReason'),
    failureDetail: toRef(outcome, 'failureDetail'),

    review(wanted: SendCheckIntent = 'check'): Promise<boolean> {
      if (settleReview) return Promise.resolve(false)
      intent.value = wanted
      const { promise, resolve } = Promise.withResolvers<boolean>()
      settleReview = resolve
      void run()
      return promise
    },

    retry: () => void run(),

    sendAnyway(): void {
      const { value: reason } = state
      if (reason !== 'review' && reason !== 'error') return
      if (!stillCurrent()) {
        becomeStale()
        return
      }
      if (reason === 'error' || outcome.result?.findings.length) sendCheckTelemetry('override', { reason })
      finish(true)
    },

    cancel,
    stillCurrent,
  }
}

const toSendCheckError = ({ code, message, status, requestId }: IpcError): SendCheckError =>
  new SendCheckError(sendCheckReasonOfMessage(code ?? message), {
    ...(typeof status === 'number' && { status }),
    ...(typeof requestId === 'string' && { requestId }),
  })

const describeAttempt = ({ status, requestId }: SendCheckError): string =>
  [status, requestId].filter(Boolean).join(' · ')
