// The state of one conversation in a window, and the basic functions that all files of the session use.

import { shallowReactive } from 'vue'
import type { AgentSessionState } from '#shared/types/agent-event.ts'
import type { AgentSendRequest } from '#shared/types/agent-requests.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'
import type { AgentMessage, LiveDeck, QevBootRecord, SendSnapshot } from './types.ts'

/** A message of the user that the server has not repeated yet, so it may not have arrived. */
export type OpenSend = Readonly<{
  /** Both the client message id and the id of the bubble. */
  id: string
  /** The original message of the user. */
  message: SendSnapshot
  /** The main process has received the message. */
  isHandedOver: boolean
  /** Sent as soon as the agent is ready. The first message of a connection has no request. */
  request?: Omit<AgentSendRequest, 'reqId'>
}>

/** An error as a message key. */
export type ShownError = Readonly<{ key: string; params?: Readonly<Record<string, string>> }>

/** A message that the user can send again. `error` is the one that its failure has shown. */
export type FailedSend = Readonly<{ bubbleId: string; message: SendSnapshot; error: ShownError | null }>

const createFirstState = () => ({
  /** In order. Every change replaces the list, but keeps the unchanged messages in it. */
  messages: [] as readonly AgentMessage[],
  status: 'idle' as AgentSessionState | 'idle',
  error: null as ShownError | null,
  /** A turn is starting or running. */
  busy: false,
  /** The agent has accepted the turn, so the user can answer its questions and add messages. */
  isTurnAccepted: false,
  /** The agent has returned to its work from before the last message. */
  isTurnReturned: false,
  /** The agent has a message or is about to receive one. It refuses others until it has answered. */
  isAskOpen: false,
  /** The ids of questions and permission requests that the user has to answer again. */
  refusedRequests: [] as readonly string[],
  projectId: null as string | null,
  boot: null as QevBootRecord | null,
  liveDeck: null as LiveDeck | null,

  /** Identifies the connection of the conversation. Events for an earlier connection are ignored. */
  reqId: '',
  /** The main process has opened the conversation, or is about to. */
  started: false,
  attached: false,
  /** The connection was lost during a turn. */
  interrupted: false,
  disposed: false,

  openSends: [] as readonly OpenSend[],
  /** Messages of stopped turns. The agent has received them, and the history will contain them. */
  stoppedSends: [] as readonly OpenSend[],
  /** Messages without a bubble, because a draft of the conversation is being saved first. */
  heldSends: [] as readonly SendSnapshot[],
  failedSend: null as FailedSend | null,

  loadingHistory: false,
  historyLoadFailed: false,
  /** Nothing can be sent, because the history or the agent of the conversation is unknown. */
  executionBlocked: false,
  loadingOlder: false,
  historyProjectId: null as string | null,
  /** The chat sessions of the conversation. The first one shows when the conversation opens. */
  chatHistoryIds: [] as readonly string[],
  /** An older session that the first visible message summarises. */
  compactSessionId: null as string | null,
  loadedOlderIds: [] as readonly string[],

  /** The team's agent that runs the conversation. It cannot change once `isTargetFrozen` is true. */
  executionTarget: null as DezarudTarget | null,
  isTargetFrozen: false,
  observationPaused: false,
  /** The request that connects to a team's agent. */
  attachingReqId: null as string | null,
})

export type ConversationState = ReturnType<typeof createFirstState>

export type Conversation = ReturnType<typeof createConversation>

export const createConversation = () => {
  const state: ConversationState = shallowReactive(createFirstState())

  /** Searches from the end, where an answer grows. */
  const indexOf = (id: string): number => state.messages.findLastIndex(message => message.id === id)
  const hasMessage = (id: string): boolean => indexOf(id) >= 0

  return {
    state,
    hasMessage,

    /** Appends an empty message if there is none with this id. */
    ensureMessage(id: string, role: string): void {
      if (!hasMessage(id)) state.messages = [...state.messages, { id, role, content: '', toolCalls: [] }]
    },

    /** The other messages stay the same objects. So does this one if `change` returns it unchanged. */
    patchMessage(id: string, change: (message: AgentMessage) => AgentMessage): void {
      const index = indexOf(id)
      const message = state.messages[index]
      const changed = message && change(message)
      if (changed && changed !== message) state.messages = state.messages.with(index, changed)
    },

    removeMessages(ids: readonly string[]): void {
      if (ids.some(hasMessage)) state.messages = state.messages.filter(({ id }) => !ids.includes(id))
    },

    /** Returns a function that tells whether the conversation still has the same connection. Call it after each `await`. */
    fence(): () => boolean {
      const { reqId } = state
      return () => !state.disposed && state.reqId === reqId
    },
  }
}
