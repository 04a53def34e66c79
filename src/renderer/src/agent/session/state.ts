// What a window knows of one conversation, and the few functions on it that every file of the session needs.

import { shallowReactive } from 'vue'
import type { AgentSessionState } from '#shared/types/agent-event.ts'
import type { AgentSendRequest } from '#shared/types/agent-requests.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'
import type { AgentMessage, LiveDeck, QevBootRecord, SendSnapshot } from './types.ts'

/** A message of the user that the server has not repeated yet, so it may never have got it. */
export type OpenSend = Readonly<{
  /** The client message id, and the id of its bubble. */
  id: string
  /** As the user has sent it. */
  message: SendSnapshot
  /** The main process has it. */
  isHandedOver: boolean
  /** Goes out when the agent is ready for it. The first message of a connection has none. */
  request?: Omit<AgentSendRequest, 'reqId'>
}>

/** As a message key. */
export type ShownError = Readonly<{ key: string; params?: Readonly<Record<string, string>> }>

/** A message that the user can send again. `error` tells them of it; a later one is about something else. */
export type FailedSend = Readonly<{ bubbleId: string; message: SendSnapshot; error: ShownError | null }>

const createFirstState = () => ({
  /** In order. Replaced at every change, and in it only what has changed. */
  messages: [] as readonly AgentMessage[],
  status: 'idle' as AgentSessionState | 'idle',
  error: null as ShownError | null,
  /** A turn begins or runs. */
  busy: false,
  /** The agent has taken the turn, so it can be answered and added to. */
  isTurnAccepted: false,
  /** The agent has gone back to what it was at before the last message. */
  isTurnReturned: false,
  /** The agent has a message, or is about to get one, and refuses another until it has answered. */
  isAskOpen: false,
  /** Questions and requests of the agent that the user has to answer again. */
  refusedRequests: [] as readonly string[],
  projectId: null as string | null,
  boot: null as QevBootRecord | null,
  liveDeck: null as LiveDeck | null,

  /** Names the connection of the conversation. What comes for an earlier one is void. */
  reqId: '',
  /** The main process has the conversation, or is about to. */
  started: false,
  attached: false,
  /** The connection broke during a turn. */
  interrupted: false,
  disposed: false,

  openSends: [] as readonly OpenSend[],
  /** Of turns that were stopped. The agent has them, and names them with the history. */
  stoppedSends: [] as readonly OpenSend[],
  /** They have no bubble yet: a draft of the conversation is being saved. */
  heldSends: [] as readonly SendSnapshot[],
  failedSend: null as FailedSend | null,

  loadingHistory: false,
  historyLoadFailed: false,
  /** Nothing can be sent: it is not known who runs the conversation, or what was said in it. */
  executionBlocked: false,
  loadingOlder: false,
  historyProjectId: null as string | null,
  /** The chat sessions of the conversation. The first is the one that is shown from the start. */
  chatHistoryIds: [] as readonly string[],
  /** An older session that the first message shown sums up. */
  compactSessionId: null as string | null,
  loadedOlderIds: [] as readonly string[],

  /** The agent of a team that runs the conversation. Once it is frozen, it stays. */
  executionTarget: null as DezarudTarget | null,
  isTargetFrozen: false,
  observationPaused: false,
  /** The request that asks for such an agent. */
  attachingReqId: null as string | null,
})

export type ConversationState = ReturnType<typeof createFirstState>

export type Conversation = ReturnType<typeof createConversation>

export const createConversation = () => {
  const state: ConversationState = shallowReactive(createFirstState())

  /** From the end, where an answer grows. */
  const indexOf = (id: string): number => state.messages.findLastIndex(message => message.id === id)
  const hasMessage = (id: string): boolean => indexOf(id) >= 0

  return {
    state,
    hasMessage,

    /** Appends an empty message unless there is one with this id. */
    ensureMessage(id: string, role: string): void {
      if (!hasMessage(id)) state.messages = [...state.messages, { id, role, content: '', toolCalls: [] }]
    },

    /** The other messages stay the same objects, and so does this one when `change` answers it unchanged. */
    patchMessage(id: string, change: (message: AgentMessage) => AgentMessage): void {
      const index = indexOf(id)
      const message = state.messages[index]
      const changed = message && change(message)
      if (changed && changed !== message) state.messages = state.messages.with(index, changed)
    },

    removeMessages(ids: readonly string[]): void {
      if (ids.some(hasMessage)) state.messages = state.messages.filter(({ id }) => !ids.includes(id))
    },

    /** For work that waits: whether the conversation still has the connection that it had. */
    fence(): () => boolean {
      const { reqId } = state
      return () => !state.disposed && state.reqId === reqId
    },
  }
}
