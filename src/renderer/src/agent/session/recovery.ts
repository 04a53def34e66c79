// What happens when the connection of a conversation ends. Nothing that the user has typed is lost: its bubble stays
// because the server has it, or it can be sent again, or it goes back to the composer. Never two of these.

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
  /** Puts it back into the composer. */
  returnUnsent: (unsent: UnsentPrompt) => void
}>

type Message = Omit<SendSnapshot, 'extras'> & Pick<UnsentPrompt, 'destination'>

export const createRecovery = (neighbours: Neighbours) => {
  const { conversation, injectQueue, liveFields, turnReport, returnUnsent } = neighbours
  const { state, ensureMessage, patchMessage } = conversation

  /** The server has it, but its own word of it would come over the connection that ends. */
  const showDelivered = ({ phase, mintedId, prompt, images, files }: InjectPill): void => {
    if (phase !== 'delivered' || mintedId === null) return
    ensureMessage(mintedId, 'user')
    const attached = omitUndefined({
      userImages: images.length > 0 ? images : undefined,
      userFiles: files.length > 0 ? files : undefined,
    })
    patchMessage(mintedId, message => ({ ...message, ...attached, content: prompt, injected: true }))
  }

  /** Answers what the server has not got. */
  const takeBack = (
    sends: readonly OpenSend[],
    takeInjections: () => readonly InjectPill[],
  ): readonly Message[] => {
    conversation.removeMessages(sends.map(({ id }) => id))
    injectQueue.pills.value.forEach(showDelivered)
    return [...typedIn(sends.map(({ message }) => message)), ...takeInjections(), ...typedIn(state.heldSends)]
  }

  const readLost = (): readonly OpenSend[] =>
    state.openSends.filter(({ isHandedOver }) => !isHandedOver || state.projectId === null)

  /** What the user has said, and only this view has. */
  const readUnsent = (): UnsentPrompt => {
    const sends = [...(state.failedSend ? [state.failedSend] : []), ...readLost()]
    return joinUnsent([
      ...typedIn(sends.map(({ message }) => message)),
      ...injectQueue.pills.value.filter(({ phase }) => phase !== 'delivered'),
      ...typedIn(state.heldSends),
    ])
  }

  const handBack = (messages: readonly Message[]): void => returnUnsent(joinUnsent(messages))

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
    return typedIn([failedSend.message])
  }

  return {
    /** Of a message that cannot go out now. */
    handBack: (message: SendSnapshot): void => handBack(typedIn([message])),

    /** One message at a time can be sent again. */
    offerRetry(failed: Omit<FailedSend, 'error'>): void {
      handBack(takeFailed())
      state.failedSend = { ...failed, error: state.error }
    },

    /** The main process has let go of the conversation. What it may not have sent can be sent again. */
    endConnection({ isTakenOver = false }: Readonly<{ isTakenOver?: boolean }> = {}): void {
      // The other view sends these. Here they come back with the history.
      const given = isTakenOver ? state.openSends.filter(({ isHandedOver }) => isHandedOver) : []
      conversation.removeMessages(given.map(({ id }) => id))
      const left = state.openSends.filter(send => !given.includes(send))
      const failed = isTakenOver ? undefined : left[0]
      const others = left.filter(send => send !== failed)
      // It was only opened again, so no message offers another try.
      const isUnreached = !isTakenOver && !failed && !state.attached && state.error !== null
      if (isUnreached) Object.assign(state, { status: 'error', interrupted: true })
      const isLost = state.status === 'error'
      const earlier = failed ? takeFailed() : []
      if (failed) {
        // Nothing else says so.
        if (isLost) state.error ??= { key: 'agent.chat.error.generic' }
        state.failedSend = { bubbleId: failed.id, message: failed.message, error: state.error }
      }
      // Nobody connects again.
      if (failed || !isLost) state.interrupted = false
      const unsent = [...earlier, ...takeBack(others, injectQueue.reset)]
      reset()
      handBack(unsent)
    },

    /** Answers what goes back to the composer. */
    stopTurn(): UnsentPrompt {
      const { executionTarget, isTurnAccepted, openSends } = state
      // An agent of a team repeats a message only once it is at it, and has all of them when it has taken the last.
      const hasAll = executionTarget !== null && isTurnAccepted
      const known = openSends.filter(({ isHandedOver }) => hasAll && isHandedOver)
      const lost = openSends.filter(send => !known.includes(send))
      const unsent = takeBack(lost, injectQueue.takeForStop)
      reset()
      state.stoppedSends = [...state.stoppedSends, ...known]
      return joinUnsent(unsent)
    },

    /** The view closes. What the main process has goes on there, unless its conversation was not created yet. */
    leave(): void {
      const unsent = readUnsent()
      takeFailed()
      takeBack(readLost(), injectQueue.reset)
      liveFields.reset()
      returnUnsent(unsent)
    },
  }
}

/** As their bubbles show them, without what the application has added for the agent. */
const typedIn = (messages: readonly SendSnapshot[]): readonly Message[] =>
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

/** Together they are for nobody but the agent, unless each was for the same channel. */
const joinUnsent = (messages: readonly Message[]): UnsentPrompt => {
  const [destination] = messages.map(message => message.destination)
  const isShared = messages.every(message => message.destination?.channelId === destination?.channelId)
  return { ...joinMessages(messages), ...(destination && isShared && { destination }) }
}
