// One conversation with the agent, for a view. The conversation itself runs in the main process, and continues when the view
// closes.

import { computed } from 'vue'
import { callMain, readFromMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { refusalText } from '#shared/agent/refusal-text.ts'
import { RETURNED_ASK } from '#shared/agent/returned-ask.ts'
import type { AgentEvent } from '#shared/types/agent-event.ts'
import type { AgentPermissionReply, AgentQuestionAnswers } from '#shared/types/agent-prompt.ts'
import type { AgentAnswerRequest } from '#shared/types/agent-requests.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'
import { createDeliveredFiles } from './delivered-files.ts'
import { createMessageFolding } from './fold-messages.ts'
import { createHistory } from './history.ts'
import { useInjectQueue } from './inject-queue.ts'
import { createLiveFields } from './live-fields.ts'
import { createRecovery } from './recovery.ts'
import { createSending } from './sending.ts'
import { type ConversationState, createConversation, type ShownError } from './state.ts'
import { useSubagentActivityStore } from './subagent-activity-store.ts'
import { createTurnReport } from './turn-report.ts'
import { turnResultFromReason } from './turn-result.ts'
import type { UnsentPrompt } from './types.ts'

export type ConversationOptions = Readonly<{
  /** Returns additional context for a message, which only the agent sees. */
  conversationContext?: () => string | null | undefined
  /** Returns the team's agent that is selected in the composer. */
  dezarudTarget?: () => DezarudTarget | null | undefined
  /** Called once it is known which agent runs the conversation. Null means the user's own agent. */
  onExecutionTarget?: (target: DezarudTarget | null) => void
  /** Returns messages to the composer that were sent but not received. After a stop, `cancel` returns their text instead. */
  onUnsent?: (unsent: UnsentPrompt) => void
}>

export const useConversation = (options: ConversationOptions = {}) => {
  const conversation = createConversation()
  const { state } = conversation
  const returnUnsent = (unsent: UnsentPrompt): void => {
    if (unsent.text || unsent.images.length + unsent.files.length > 0) options.onUnsent?.(unsent)
  }
  const onExecutionTarget = (target: DezarudTarget | null): void => options.onExecutionTarget?.(target)

  const injectQueue = useInjectQueue({
    inject: async (injectId, prompt, clientMessageId, images, files) => {
      const { reqId } = state
      const request = { reqId, injectId, prompt, clientMessageId, images, files }
      const result = await callMain(main => main.nativeAgent?.inject(request))
      return result.success && result.data
    },
    isTurnLive: () => state.busy && state.isTurnAccepted,
    isIdle: () => !state.busy,
    isAttached: () => state.attached,
    sendAsAsk: (prompt, images, files, clientMessageId) =>
      sending.send(prompt, images, files, { clientMessageId }),
    hasMessage: conversation.hasMessage,
    markInjected(id) {
      conversation.ensureMessage(id, 'user')
      conversation.patchMessage(id, message => ({ ...message, injected: true }))
    },
    track,
  })
  const liveFields = createLiveFields(conversation)
  const turnReport = createTurnReport()
  const folding = createMessageFolding({
    conversation,
    deliveredFiles: createDeliveredFiles(conversation),
    injectQueue,
  })
  const recovery = createRecovery({ conversation, injectQueue, liveFields, turnReport, returnUnsent })
  const sending = createSending({
    conversation,
    liveFields,
    recovery,
    onExecutionTarget,
    conversationContext: () => options.conversationContext?.(),
    chosenTarget: () => options.dezarudTarget?.(),
  })
  const history = createHistory({ conversation, folding, onExecutionTarget })

  const becomeReady = (): void => {
    state.error = null
    state.attached = true
    state.interrupted = false
    // If a turn is still running, the server has already reported it.
    if (!state.isAskOpen && state.openSends.length + state.heldSends.length === 0) state.busy = false
    sending.sendWaiting()
    injectQueue.onReady()
  }

  const onAck = (ack: Extract<AgentEvent, { kind: 'ack' }>): void => {
    const { accepted, askId, requestId, message } = ack
    if (requestId !== undefined) state.refusedRequests = [...state.refusedRequests, requestId]
    if (!accepted) state.error = refusalText(message, 'askRejected')
    // The agent refused only an answer to its question, so the turn continues.
    if (!accepted && askId === undefined && state.isTurnAccepted) return
    state.isTurnAccepted = accepted
    state.isTurnReturned = askId?.startsWith(RETURNED_ASK) ?? false
    state.busy = accepted
    state.isAskOpen = accepted
    if (!accepted) return void turnReport.refused()
    turnReport.accepted()
    injectQueue.onTurnStarted(askId)
  }

  const onAskEnded = (reason: string | undefined): void => {
    const wasAccepted = state.isTurnAccepted
    state.isTurnAccepted = false
    // A message that waits for a draft to be saved has no bubble yet, so only `busy` shows that it is not lost.
    state.busy = state.heldSends.length > 0
    state.isAskOpen = false
    liveFields.settle()
    turnReport.ended(reason)
    sending.sendWaiting()
    // The reason may be the server's only sign of a failure. Without an error, half an answer would look complete.
    if (wasAccepted && !state.busy) state.error ??= failureOf(reason)
    void Promise.resolve().then(injectQueue.onTurnEnded)
  }

  const onEvent = (event: AgentEvent): void => {
    if (event.reqId !== state.reqId) return
    switch (event.kind) {
      case 'status':
        state.status = event.state
        // Includes prompts from other views, which are sent as soon as the agent is ready.
        if (event.state === 'asking') state.isAskOpen = true
        if (event.state === 'ready') becomeReady()
        if (event.state === 'recovering') {
          state.attached = false
          state.interrupted ||= state.busy
        }
        return
      case 'project':
        state.projectId = event.projectId
        return
      case 'message':
        folding.applyMessage(event)
        return
      case 'project-event':
        liveFields.applyProjectEvent(event)
        return
      case 'subagent-activity':
        useSubagentActivityStore().apply(event.payload, event)
        return
      case 'ack':
        onAck(event)
        return
      case 'inject-ack':
        injectQueue.onAck(event)
        return
      case 'ask-ended':
        onAskEnded(event.reason)
        return
      case 'unsent':
        returnUnsent(event)
        return
      case 'error':
        state.error = { key: event.errorKey ?? 'agent.chat.error.generic', params: event.errorParams }
        return
      case 'done':
        recovery.endConnection(event)
        return
      case 'cursor':
        return
    }
  }

  const canInteract = computed(
    () =>
      state.isTurnAccepted &&
      state.busy &&
      state.heldSends.length === 0 &&
      !state.loadingHistory &&
      !state.executionBlocked,
  )
  const answer = (request: AgentAnswerRequest): void => {
    if (!canInteract.value) return
    // The error below the question belongs to the previous answer.
    if (state.refusedRequests.includes(request.id)) state.error = null
    state.refusedRequests = state.refusedRequests.filter(id => id !== request.id)
    void callMain(main => main.nativeAgent?.answer(request))
  }

  /** The user has stopped the turn before this view was connected to the agent. */
  let isStopDue = false

  /**
   * Stops the turn. Returns the text that no one has received, for the composer. Its attachments, and complete prompts for
   * the team chat, go to `onUnsent` instead.
   */
  const cancel = ({ observeAfterStop = true }: Readonly<{ observeAfterStop?: boolean }> = {}): string => {
    const { reqId, projectId, executionTarget, loadingHistory } = state
    if (loadingHistory && state.busy) {
      isStopDue = true
      state.busy = false
      return ''
    }
    if (!observeAfterStop) state.observationPaused = true
    const stopped = callMain(main => main.nativeAgent?.cancel(reqId))
    state.interrupted = false
    const unsent = recovery.stopTurn()
    returnUnsent(unsent.destination ? unsent : { ...unsent, text: '' })
    // A team's agent continues the work that it has begun.
    if (executionTarget && projectId !== null && observeAfterStop) {
      const isCurrent = conversation.fence()
      void stopped.then(async () => {
        if (isCurrent() && state.projectId === projectId) await history.catchUp(() => true)
      })
    }
    return unsent.destination ? '' : unsent.text
  }

  const resumeProject: typeof history.resumeProject = async (id, options) => {
    await history.resumeProject(id, options)
    const isStopped = isStopDue && !state.executionBlocked
    isStopDue = false
    if (!isStopped) return
    // The user's next message belongs to this conversation.
    state.projectId ??= id
    // The agent's question may have left the composer in the meantime.
    returnUnsent({ text: cancel(), images: [], files: [] })
  }

  const canRetry = computed(() => state.failedSend !== null && state.failedSend.error === state.error)
  const show = <Name extends keyof ConversationState>(name: Name) => computed(() => state[name])
  let stopListening: (() => void) | undefined

  return {
    messages: show('messages'),
    status: show('status'),
    error: computed(() => (state.error ? i18n.global.t(state.error.key, state.error.params ?? {}) : '')),
    busy: show('busy'),
    canInteract,
    isTurnReturned: show('isTurnReturned'),
    /** Messages that the agent receives after its current turn. Excludes those that only wait for the connection. */
    waitingMessageIds: computed(() =>
      state.isAskOpen
        ? state.openSends.flatMap(({ id, request, isHandedOver }) => (request && !isHandedOver ? id : []))
        : [],
    ),
    projectId: show('projectId'),
    refusedRequests: show('refusedRequests'),
    connFatal: computed(() => state.status === 'error'),
    showReconnecting: computed(
      () => state.interrupted && state.status !== 'error' && state.status !== 'ready',
    ),
    showConnLost: computed(() => state.interrupted && state.status === 'error'),
    boot: show('boot'),
    liveDeck: show('liveDeck'),
    hasOlderMessages: computed(history.hasOlder),
    loadingOlder: show('loadingOlder'),
    loadingHistory: show('loadingHistory'),
    historyLoadFailed: show('historyLoadFailed'),
    executionBlocked: show('executionBlocked'),
    canRetry,
    /** The message that can be sent again, while `error` is not about it because another message has followed. */
    undeliveredMessageId: computed(() =>
      state.error && canRetry.value ? null : (state.failedSend?.bubbleId ?? null),
    ),
    canQueueInject: computed(
      () =>
        canInteract.value &&
        state.projectId !== null &&
        state.executionTarget === null &&
        readFromMain(main => main.nativeAgent?.inject) !== undefined,
    ),
    injectPills: injectQueue.pills,

    /** Must be called before any other function. */
    subscribe(): void {
      state.reqId = crypto.randomUUID()
      liveFields.reset()
      stopListening = readFromMain(main => main.nativeAgent?.onEvent(onEvent))
    },
    startNew: sending.startNew,
    send: sending.send,
    retryFailedSend: sending.retryFailedSend,
    resumeProject,
    retryConnection: history.retryConnection,
    resumeObservation: history.resumeObservation,
    catchUp: history.catchUp,
    loadOlderMessages: history.loadOlderMessages,
    queueInject: injectQueue.enqueue,
    dismissInject: injectQueue.dismiss,
    takeInjectForEdit: injectQueue.takeForEdit,

    answerQuestion: (id: string, answers: AgentQuestionAnswers): void =>
      answer({ reqId: state.reqId, kind: 'question', id, answer: answers.map(choices => [...choices]) }),
    answerPermission: (id: string, reply: AgentPermissionReply, message?: string): void =>
      answer({ reqId: state.reqId, kind: 'permission', id, reply, message }),

    /** Switches to the live view of another deck. Returns false if the request could not be sent. */
    async deckWatch(deck: string): Promise<boolean> {
      const { reqId } = state
      if (!reqId || !deck) return false
      const result = await callMain(main => main.nativeAgent?.deckWatch({ reqId, deck }))
      return result.success && result.data
    },

    cancel,

    /** Called when the view closes. A running turn continues. */
    dispose(): void {
      const { reqId, busy } = state
      state.disposed = true
      state.isTurnAccepted = false
      if (reqId)
        void callMain(main => (busy ? main.nativeAgent?.detach(reqId) : main.nativeAgent?.cancel(reqId)))
      stopListening?.()
      recovery.leave()
    },
  }
}

/** Returns null if the turn was completed or stopped. */
const failureOf = (reason: string | undefined): ShownError | null => {
  const result = turnResultFromReason(reason)
  if (result === 'timeout') return { key: 'agent.chat.error.timeout' }
  return result === 'error' ? { key: 'agent.chat.error.agent' } : null
}
