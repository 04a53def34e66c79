// Sends the user's messages to the agent. The agent refuses messages while it is working on another one, so early ones wait
// here.

import { callMain } from '#renderer/core/bridge.ts'
import { CALENDAR_CONTEXT_OPENING } from '#shared/agent/prompt-metadata.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'
import { effectiveAgentModel } from '../agent-model-store.ts'
import { observeClientUi } from '../context/ui-observations.ts'
import { draftSaveGateForTurn, waitForDraftSave, withCanonicalDeliverable } from '../drafts/save-gate.ts'
import type { createLiveFields } from './live-fields.ts'
import type { createRecovery } from './recovery.ts'
import { parseCalendarAttachment, plainExtras, wireSessionState } from './session-state.ts'
import type { Conversation, FailedSend, OpenSend } from './state.ts'
import type { AgentMessage, PrivateFileRef, SendExtras, SendSnapshot } from './types.ts'

type Neighbours = Readonly<{
  conversation: Conversation
  liveFields: ReturnType<typeof createLiveFields>
  recovery: ReturnType<typeof createRecovery>
  /** Additional context that only the agent sees. */
  conversationContext: () => string | null | undefined
  chosenTarget: () => DezarudTarget | null | undefined
  onExecutionTarget: (target: DezarudTarget | null) => void
}>

/** `message` is what the user has sent, while `prompt` and `extras` are what the agent receives. */
type Outgoing = Readonly<{ message: SendSnapshot; prompt: string; extras: SendExtras }>

/**
 * Messages take one of two routes. `begin` starts the connection with the first one, and later
 * ones join `state.openSends`, from which `sendWaiting` passes them on. Here only `send` triggers
 * `sendWaiting`, so the owner must also call it when the conversation becomes attached or an
 * answer has ended, or waiting messages stay where they are.
 */
export const createSending = (neighbours: Neighbours) => {
  const { conversation, liveFields, recovery } = neighbours
  const { state } = conversation

  /** The first message determines which agent runs the conversation. */
  const freezeTarget = (): void => {
    if (state.isTargetFrozen) return
    const target = neighbours.chosenTarget()
    // The copy keeps the conversation's target apart from the object that holds the choice.
    state.executionTarget = target ? { ...target } : null
    state.isTargetFrozen = true
    neighbours.onExecutionTarget(state.executionTarget)
  }

  const describeSurroundings = (prompt: string, { sessionState }: SendExtras): string | null => {
    const hasCalendar =
      Boolean(sessionState?.calendar_attachment) || prompt.includes(CALENDAR_CONTEXT_OPENING)
    // Returns null and not undefined if there is nothing to describe, so that a message that
    // passes through `prepare` again is not described a second time.
    return (
      [observeClientUi(hasCalendar), neighbours.conversationContext()].filter(Boolean).join('\n\n') || null
    )
  }

  const prepare = (
    prompt: string,
    images: readonly string[],
    files: readonly PrivateFileRef[],
    given: SendExtras,
  ): Outgoing => {
    // Has to come first, because the target decides below whether the message needs a
    // `dezarudMessageId`.
    freezeTarget()
    // A held message comes through here twice. It keeps the context and the id from the first
    // time, so it describes what the user saw when sending it.
    const { clientContext = describeSurroundings(prompt, given) } = given
    const dezarudMessageId = state.executionTarget
      ? (given.dezarudMessageId ?? crypto.randomUUID())
      : given.dezarudMessageId
    const extras = { ...given, clientContext, dezarudMessageId }
    // Copies the lists, because the composer empties its own, and reactive objects cannot be sent to the main process.
    const copies = { images: [...images], files: files.map(file => ({ ...file })) }
    return { message: { prompt, ...copies, extras: plainExtras(extras) }, prompt, extras }
  }

  const showBubble = (id: string, { message, prompt, extras: { displayText } }: Outgoing): void => {
    const { images, files, extras } = message
    const bubble: AgentMessage = {
      id,
      role: 'user',
      content: prompt,
      toolCalls: [],
      ...omitUndefined({
        displayText: displayText || undefined,
        userImages: images.length > 0 ? images : undefined,
        userFiles: files.length > 0 ? files : undefined,
        emailAttachment: extras.emailAttachment,
        calendarAttachment: parseCalendarAttachment(prompt) ?? undefined,
        skill: extras.skill,
        dezarudMention: extras.dezarudMention,
      }),
    }
    state.messages = [...state.messages, bubble]
  }

  const open = (send: OpenSend, outgoing: Outgoing): void => {
    showBubble(send.id, outgoing)
    state.openSends = [...state.openSends, send]
  }

  /** Moves waiting messages to the end, which is the server's order. */
  const moveWaitingToEnd = (): void => {
    // Only messages not yet handed over are moved. If B was sent during the answer to A, the list
    // A, B, answer becomes A, answer, B.
    const waiting = new Set(state.openSends.flatMap(({ id, isHandedOver }) => (isHandedOver ? [] : id)))
    const isWaiting = ({ id }: AgentMessage): boolean => waiting.has(id)
    const { messages } = state
    state.messages = [...messages.filter(message => !isWaiting(message)), ...messages.filter(isWaiting)]
  }

  const markHandedOver = (id: string): void => {
    // For the user's own agent, the open ask makes `canAsk` hold back the messages that follow.
    state.isAskOpen = true
    state.openSends = state.openSends.map(send => (send.id === id ? { ...send, isHandedOver: true } : send))
  }

  const begin = async (outgoing: Outgoing): Promise<void> => {
    const { message, prompt, extras } = outgoing
    // Set before the first await, so that a message sent right afterwards joins the queue instead
    // of starting a second connection.
    state.started = true
    state.isTurnAccepted = false
    state.busy = true
    state.error = null
    state.interrupted = false
    liveFields.reset()
    // One id serves for the bubble, the open send and the `clientMessageId`.
    const id = extras.dezarudMessageId ?? crypto.randomUUID()
    open({ id, message, isHandedOver: false }, outgoing)
    const sessionState = wireSessionState(extras)
    // Taken before waiting for the model. If the conversation has been stopped or reset by then,
    // recovery has already dealt with the text, and starting now would send it as well.
    const isCurrent = conversation.fence()
    const useModel = await effectiveAgentModel()
    if (!isCurrent()) return
    // Until this point the message exists only in this view, and closing the view returns it to
    // the composer.
    markHandedOver(id)
    const { reqId, projectId, executionTarget } = state
    const result = await callMain(main =>
      main.nativeAgent?.start({
        reqId,
        prompt,
        clientMessageId: id,
        images: message.images,
        files: message.files,
        sessionState,
        ...omitUndefined({
          useModel,
          createSessionState: message.extras.createSessionState,
          displayText: extras.displayText,
          projectId: projectId ?? undefined,
          dezarudTarget: executionTarget ?? undefined,
        }),
      }),
    )
    if (result.success || !isCurrent()) return
    // Must be set before `endConnection`, which copies the error into the message that it offers
    // for a retry.
    state.error = { key: 'agent.chat.error.startFailed' }
    recovery.endConnection()
  }

  /** Sends the message only after the draft was saved, because the agent must see what the user sees. */
  const hold = async ({ message, extras }: Outgoing, saved: Promise<unknown>): Promise<void> => {
    // No bubble is shown while the message is held. Recovery finds the text in `heldSends` if the
    // user stops or leaves.
    state.heldSends = [...state.heldSends, message]
    state.busy = true
    const isCurrent = conversation.fence()
    await saved
    if (!isCurrent()) return
    state.heldSends = state.heldSends.filter(held => held !== message)
    // Without this, a message that `send` then refuses would leave the conversation busy, and
    // `sendAgain` would ignore the retry.
    state.busy = state.isAskOpen
    // Goes through all checks again, so a newer save holds the message once more and a failed one
    // refuses it.
    send(message.prompt, message.images, message.files, extras)
  }

  // The message never reaches the agent, but its bubble stays with an offer to retry. `offerRetry`
  // copies the error, so that is set first.
  const refuse = (outgoing: Outgoing): void => {
    const bubbleId = outgoing.extras.dezarudMessageId ?? crypto.randomUUID()
    showBubble(bubbleId, outgoing)
    state.error = { key: 'agent.chat.error.generic' }
    recovery.offerRetry({ bubbleId, message: outgoing.message })
  }

  /** A team's agent accepts messages at any time. */
  const canAsk = (): boolean => state.attached && (state.executionTarget !== null || !state.isAskOpen)

  // Asks `canAsk` anew for each message, because handing one over opens the ask. With three
  // messages waiting, the user's own agent gets one per call, while a team's agent gets all three.
  // Entries without a `request` come from `begin`, which delivers them itself.
  const sendWaiting = (): void => {
    for (const { id, request, isHandedOver } of state.openSends) {
      if (!request || isHandedOver) continue
      if (!canAsk()) return
      // Must run before `markHandedOver`, since a message that is handed over no longer counts as
      // waiting and would stay above the previous answer.
      moveWaitingToEnd()
      markHandedOver(id)
      state.busy = true
      state.isTurnAccepted = false
      liveFields.reset()
      void callMain(main => main.nativeAgent?.send({ reqId: state.reqId, ...request }))
    }
  }

  // Checks in a fixed order: a blocked conversation returns the text to the composer, a pending
  // draft save holds the message, and a failed save refuses it. Only then does it matter whether
  // the conversation has started.
  const send = (
    text: string,
    images: readonly string[] = [],
    files: readonly PrivateFileRef[] = [],
    given: SendExtras = {},
  ): void => {
    if (state.executionBlocked)
      return void recovery.returnToComposer({ prompt: text, images, files, extras: given })
    const typed = prepare(text, images, files, given)
    const draft = draftSaveGateForTurn(state.projectId)
    if (draft.pending) return void hold(typed, draft.pending)
    if (draft.error) return void refuse(typed)
    const outgoing =
      draft.path && given.draftContext !== 'current-editor' ? addDraftNote(typed, draft.path) : typed
    if (!state.started) return void begin(outgoing)

    const { message, prompt, extras } = outgoing
    const id = extras.dezarudMessageId ?? extras.clientMessageId ?? crypto.randomUUID()
    const { images: pictures, files: attached } = message
    // Built now and not at delivery, so a message that waits still carries the session state from
    // the moment of sending.
    const request = {
      prompt,
      clientMessageId: id,
      images: pictures,
      files: attached,
      sessionState: wireSessionState(extras),
    }
    state.busy = true
    // An earlier error belongs to an earlier message.
    if (canAsk()) state.error = null
    // Even a message that could go out at once passes through the queue, so it cannot overtake
    // earlier ones.
    open({ id, message, isHandedOver: false, request }, outgoing)
    sendWaiting()
  }

  const sendAgain = (failedSend: FailedSend): void => {
    // The user may have sent something else in the meantime.
    if (state.failedSend !== failedSend || state.executionBlocked || state.busy) return
    const { prompt, images, files, extras } = failedSend.message
    // Cleared before sending. If `send` refuses the message again, `offerRetry` would otherwise
    // return the same text to the composer in addition to offering it.
    state.failedSend = null
    state.error = null
    // `send` shows a new bubble, so the old one would be a duplicate.
    conversation.removeMessages([failedSend.bubbleId])
    send(prompt, images, files, extras)
  }

  return {
    send,
    sendWaiting,

    startNew(
      text: string,
      images: readonly string[] = [],
      files: readonly PrivateFileRef[] = [],
      extras: SendExtras = {},
    ): void {
      if (state.executionBlocked)
        return void recovery.returnToComposer({ prompt: text, images, files, extras })
      void begin(prepare(text, images, files, extras))
    },

    // Does nothing without a failed message or while the conversation is blocked or busy. After
    // waiting for the draft, `sendAgain` checks the same again, and if saving fails once more, the
    // offer stays.
    retryFailedSend(): void {
      const { failedSend, executionBlocked, busy, projectId } = state
      if (!failedSend || executionBlocked || busy) return
      // The draft whose failed save has held the message back is being saved again.
      if (projectId && draftSaveGateForTurn(projectId).error)
        void waitForDraftSave(projectId).then(isSaved => isSaved && sendAgain(failedSend))
      else sendAgain(failedSend)
    },
  }
}

/** Adds a note that the user means the draft that was last saved in this conversation. */
const addDraftNote = ({ message, prompt, extras }: Outgoing, path: string): Outgoing => ({
  message,
  prompt: withCanonicalDeliverable(prompt, path),
  extras: { ...extras, displayText: extras.displayText || prompt },
})
