import type { AgentEvent } from '#shared/types/agent-event.ts'
import type {
  VedovudDraftParams,
  VedovudDraftSaveResult,
  VedovudSendResult,
} from '#shared/types/agent-mail.ts'
import type {
  AgentAnswerRequest,
  AgentDeckRequest,
  AgentInjectRequest,
  AgentRating,
  AgentResumeRequest,
  AgentSendRequest,
  AgentStartRequest,
  SubagentRequest,
} from '#shared/types/agent-requests.ts'
import type { CalendarConfirmResult, QorcalConfirmPayload } from '#shared/types/calendar-confirm.ts'
import type { DezarudChatAgents } from '#shared/types/dezarud.ts'
import { connectorOperations } from './agent/connectors.ts'
import { conversationOperations } from './agent/conversations.ts'
import { agentHomeEvents } from './agent/events.ts'
import { homeSettingOperations, skillOperations } from './agent/skills.ts'
import { meetingGroupOperations, teamDirectoryOperations } from './agent/team-chat.ts'
import { todoChangeOperations, todoOperations } from './agent/todos.ts'
import { event, latestEvent, operation } from './table.ts'

/** The assistant that works in the user's projects. A window makes up an id for each conversation. */
export const nativeAgentTable = {
  start: operation<[request: AgentStartRequest], true>(),
  resume: operation<[request: AgentResumeRequest], true>(),
  send: operation<[request: AgentSendRequest], true>(),
  /** Returns whether the message has joined the running turn. */
  inject: operation<[request: AgentInjectRequest], boolean>(),
  answer: operation<[request: AgentAnswerRequest], true>(),
  /** Returns whether the slides will be shown while they are made. */
  deckWatch: operation<[request: AgentDeckRequest], boolean>(),
  cancel: operation<[reqId: string], true>(),
  /** Closes the view of a conversation; the agent goes on. */
  detach: operation<[reqId: string], true>(),
  /** Gets the agent ready while the user writes the first prompt. */
  prewarm: operation<[], true>(),
  submitRating: operation<[rating: AgentRating], true>(),
  /** Returns whether the task was still running. */
  abortSubagent: operation<[request: SubagentRequest], boolean>(),
  /** Carries out a calendar action that the user has confirmed. */
  calendarConfirm: operation<[confirmed: QorcalConfirmPayload], CalendarConfirmResult>(),
  /** Sends what the agent has written, once the user has confirmed it. */
  vedovudSend: operation<[message: VedovudDraftParams], VedovudSendResult>(),
  /** Saves what the agent has written as a draft. Without its ids it becomes a new one. */
  vedovudDraftUpsert: operation<[message: VedovudDraftParams], VedovudDraftSaveResult>(),
  /** Lists the agents of the user's teams with whom a conversation can be held. */
  dezarudChatAgents: operation<[], DezarudChatAgents>(),
  ...skillOperations,
  ...homeSettingOperations,
  ...todoOperations,
  ...todoChangeOperations,
  ...conversationOperations,
  ...teamDirectoryOperations,
  ...meetingGroupOperations,
  onEvent: event<AgentEvent>(),
  /** The projects in which the agent is working, sorted. */
  onGenerating: latestEvent<Readonly<{ projectIds: readonly string[] }>>(),
  onConversationEnded: event<Readonly<{ projectId: string }>>(),
  ...connectorOperations,
  ...agentHomeEvents,
} as const
