// Handles the end of a connection. No text of the user is lost or duplicated: its bubble stays because the server has the
// message, or the user can send it again, or it returns to the composer.

import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type { createLiveFields } from './live-fields.ts'
import type { Conversation, FailedSend, OpenSend } from './state.ts'
import type { createTurnReport } from './turn-report.ts'
import type { InjectPill, InjectQueue, SendSnapshot, UnsentPrompt } from './types.ts'
import { joinMessages } from './user-parts.ts'

type Neighbours = Readonly<{
  conversation: Conversation
  injectQueue: InjectQueue
  liveFields: ReturnType<typeof createLiveFields>
  turnReport: ReturnType<typeof createTurnReport>
  /** Puts the text back into the composer. */
  returnUnsent: (unsent: UnsentPrompt) => void
}>

type Message = Omit<SendSnapshot, 'extras'> & Pick<UnsentPrompt, 'destination'>

export const createRecovery = (neighbours: Neighbours) => {
  const { conversation, injectQueue, liveFields, turnReport, returnUnsent } = neighbours
  const { state, ensureMessage, patchMessage } = conversation

  /** Shows a message that the server has, because its confirmation would arrive over the connection that is ending. */
  const showDelivered = ({ phase, mintedId, prompt, images, files }: InjectPill): void => {
    if (phase !== 'delivered' || mintedId === null) return
    ensureMessage(mintedId, 'user')
    const attached = omitUndefined({
      userImages: images.length > 0 ? images : undefined,
      userFiles: files.length > 0 ? files : undefined,
    })
    patchMessage(mintedId, message => ({ ...message, ...attached, content: prompt, injected: true }))
  }

  /** Returns the messages that the server has not received. */
  const takeBack = (
    sends: readonly OpenSend[],
    takeInjections: () => readonly InjectPill[],
  ): readonly Message[] => {
    conversation.removeMessages(sends.map(({ id }) => id))
    injectQueue.pills.value.forEach(showDelivered)
    return [
      ...userTextsOf(sends.map(({ message }) => message)),
      ...takeInjections(),
      ...userTextsOf(state.heldSends),
    ]
  }

  const listLostSends = (): readonly OpenSend[] =>
    state.openSends.filter(({ isHandedOver }) => !isHandedOver || state.projectId === null)

  /** Returns text that exists only in this view. */
  const readUnsent = (): UnsentPrompt => {
    const sends = [...(state.failedSend ? [state.failedSend] : []), ...listLostSends()]
    return joinUnsent([
      ...userTextsOf(sends.map(({ message }) => message)),
      ...injectQueue.pills.value.filter(({ phase }) => phase !== 'delivered'),
      ...userTextsOf(state.heldSends),
    ])
  }

  const returnToComposer = (messages: readonly Message[]): void => returnUnsent(joinUnsent(messages))

  const reset = (): void => {
    if (state.attachingReqId === state.reqId) {
      state.attachingReqId = null
      state.executionBlocked = false
    }
    state.openSends = []
    state.heldSends = []
    state.started = false
    state.attached = false
    state.busy = false
    state.isTurnAccepted = false
    state.isAskOpen = false
    state.reqId = crypto.randomUUID()
    turnReport.forget()
    liveFields.reset()
  }

  const takeFailed = (): readonly Message[] => {
    const { failedSend } = state
    if (!failedSend) return []
    state.failedSend = null
    conversation.removeMessages([failedSend.bubbleId])
    return userTextsOf([failedSend.message])
  }

  return {
    /** Returns a message that cannot be sent now to the composer. */
    returnToComposer: (message: SendSnapshot): void => returnToComposer(userTextsOf([message])),

    /** Only one message at a time can be offered for another attempt. */
    offerRetry(failed: Omit<FailedSend, 'error'>): void {
      returnToComposer(takeFailed())
      state.failedSend = { ...failed, error: state.error }
    },

    /** Called when the main process has closed the connection. Messages that may not have been sent can be sent again. */
    endConnection({ isTakenOver = false }: Readonly<{ isTakenOver?: boolean }> = {}): void {
      // The view that has taken over the connection sends these messages. They return here with the history.
      const given = isTakenOver ? state.openSends.filter(({ isHandedOver }) => isHandedOver) : []
      conversation.removeMessages(given.map(({ id }) => id))
      const left = state.openSends.filter(send => !given.includes(send))
      const failed = isTakenOver ? undefined : left[0]
      const others = left.filter(send => send !== failed)
      // Only opening the conversation has failed, so there is no message to send again.
      const isUnreached = !isTakenOver && !failed && !state.attached && state.error !== null
      if (isUnreached) Object.assign(state, { status: 'error', interrupted: true })
      const isLost = state.status === 'error'
      const earlier = failed ? takeFailed() : []
      if (failed) {
        // Sets a message if there is no error yet.
        if (isLost) state.error ??= { key: 'agent.chat.error.generic' }
        state.failedSend = { bubbleId: failed.id, message: failed.message, error: state.error }
      }
      // No automatic attempt to connect follows.
      if (failed || !isLost) state.interrupted = false
      const unsent = [...earlier, ...takeBack(others, injectQueue.reset)]
      reset()
      returnToComposer(unsent)
    },

    /** Returns the text that goes back to the composer. */
    stopTurn(): UnsentPrompt {
      const { executionTarget, isTurnAccepted, openSends } = state
      // A team's agent repeats a message only when it begins to work on it. Once it has accepted the last one, it has
      // received all of them.
      const hasAll = executionTarget !== null && isTurnAccepted
      const known = openSends.filter(({ isHandedOver }) => hasAll && isHandedOver)
      const lost = openSends.filter(send => !known.includes(send))
      const unsent = takeBack(lost, injectQueue.takeForStop)
      reset()
      state.stoppedSends = [...state.stoppedSends, ...known]
      return joinUnsent(unsent)
    },

    /**
     * Called when the view closes. The main process continues with messages that it has received, unless the conversation
     * does not exist yet.
     */
    leave(): void {
      const unsent = readUnsent()
      takeFailed()
      takeBack(listLostSends(), injectQueue.reset)
      liveFields.reset()
      returnUnsent(unsent)
    },
  }
}

/** Returns the text that the user has typed, without additions for the agent. */
const userTextsOf = (messages: readonly SendSnapshot[]): readonly Message[] =>
  messages
    .filter(({ extras }) => !extras.byButton)
    .map(({ prompt, images, files, extras }) => {
      const words = stripAgentPromptMetadata(prompt)
      return {
        prompt: words && ((!extras.returnsWhole && extras.displayText) || words),
        images,
        files,
        destination: extras.dezarudDestination,
      }
    })

/** Keeps the recipient only if all messages have the same one. Otherwise the text is for the agent. */
const joinUnsent = (messages: readonly Message[]): UnsentPrompt => {
  const [destination] = messages.map(message => message.destination)
  const isShared = messages.every(message => message.destination?.channelId === destination?.channelId)
  return { ...joinMessages(messages), ...(destination && isShared && { destination }) }
}
