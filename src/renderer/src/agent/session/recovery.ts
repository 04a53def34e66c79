// What happens when the connection of a conversation ends. Nothing that the user has typed is lost: its bubble stays
// because the server has it, or it can be sent again, or it goes back to the composer. Never two of these.

import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type { createLiveFields } from './live-fields.ts'
import type { Conversation, FailedSend, OpenSend } from './state.ts'
import type { createTurnReport } from './turn-report.ts'
import type { InjectPill, InjectQueue, SendSnapshot } from './types.ts'

type Neighbours = Readonly<{
  conversation: Conversation
  injectQueue: InjectQueue
  liveFields: ReturnType<typeof createLiveFields>
  turnReport: ReturnType<typeof createTurnReport>
  /** Puts text back into the composer. */
  returnText: (text: string) => void
}>

export const createRecovery = (neighbours: Neighbours) => {
  const { conversation, injectQueue, liveFields, turnReport, returnText } = neighbours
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

  /** Answers what the user has typed and the server has not got. */
  const takeBack = (sends: readonly OpenSend[], takeInjections: () => string): string => {
    conversation.removeMessages(sends.map(({ id }) => id))
    injectQueue.pills.value.forEach(showDelivered)
    return joinTexts([
      ...sends.map(({ message }) => typedTextOf(message)),
      takeInjections(),
      ...state.heldSends.map(typedTextOf),
    ])
  }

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

  /** One at a time: answers the text of the message that could be sent again until now. */
  const offerRetry = (failed: FailedSend): string => {
    const earlier = state.failedSend
    state.failedSend = failed
    if (!earlier) return ''
    conversation.removeMessages([earlier.bubbleId])
    return typedTextOf(earlier.message)
  }

  return {
    offerRetry,

    /** The main process has let go of the conversation. What it may not have sent can be sent again. */
    endConnection(): void {
      const [failed, ...others] = state.openSends
      let earlier = ''
      if (failed) {
        earlier = offerRetry({ bubbleId: failed.id, message: failed.message })
        state.interrupted = false
        // Lost for good: nothing else says so.
        if (state.status === 'error') state.error ??= { key: 'agent.chat.error.generic' }
      }
      const text = joinTexts([earlier, takeBack(others, injectQueue.reset)])
      reset()
      if (text) returnText(text)
    },

    /** Answers what goes back to the composer. */
    stopTurn(): string {
      const text = takeBack(state.openSends, injectQueue.takeForStop)
      reset()
      return text
    },

    /** The view closes. What the main process has goes on there. */
    leave(): void {
      const text = takeBack(
        state.openSends.filter(({ isHandedOver }) => !isHandedOver),
        injectQueue.reset,
      )
      liveFields.reset()
      if (text) returnText(text)
    },
  }
}

const typedTextOf = ({ prompt }: SendSnapshot): string => stripAgentPromptMetadata(prompt)

const joinTexts = (texts: readonly string[]): string => texts.filter(Boolean).join('\n\n')
