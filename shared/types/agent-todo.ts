// To-dos that the assistant suggests, as the device stores them and the agent's home shows them. Null stands
// for what the server did not say.

import type { WireRecord } from '#shared/read-fields.ts'
import type { SecondOpinion } from './email-brain.ts'

export type AgentTodo = Readonly<{
  id: string
  /** "mail", "calendar" for a coming event, or "scheduled_skill" for the result of an automation. */
  kind: string
  /** In lower case, like the ids of `TodoCategory`. Empty on a damaged row. */
  category: string
  categoryLabel: string | null
  categoryOrder: number | null
  subcategory: string | null
  subcategoryLabel: string | null
  /** One line. */
  text: string
  summary: string | null
  /** Prompt that starts a conversation about the to-do. */
  agentPrompt: string | null
  /** "active", "completed", "dismissed" or "stale". */
  status: string
  /** "outbound_replied" means that the user has answered by mail, so it is as good as done. */
  staleReason: string | null
  updatedAt: string | null
  firstSeenAt: string | null
  lastUserActionAt: string | null
  processedThreadTs: string | null
  recommendedSkills: readonly TodoRecommendedSkill[]
  matchedRules: readonly TodoMatchedRule[]
  flagReason: string | null
  /** Null for older to-dos. */
  brief: TodoBrief | null
  /** The conversation that produced the to-do, or works on it. */
  projectId: string | null
  /** "scheduled_run" stands for an automation. */
  projectOrigin: string | null
  /** "RUNNING", "SUCCESS" or "FAILED". */
  runStatus: string | null
  startTime: string | null
  endTime: string | null
  isAllDay: boolean
  organizer: string | null
  meta: TodoMeta
}> &
  SecondOpinion

/** The message or event behind a to-do. */
export type TodoMeta = Readonly<{
  from?: string
  subject?: string
  date?: string
  due?: string
  snippet?: string
  /** Names the folder of an IMAP message, as does `emailId`, so both change when it is moved. */
  messageId?: string
  threadId?: string
  accountEmail?: string
  platform?: string
  emailId?: string
  eventId?: string
  meetingUrl?: string
  location?: string
}>

export type TodoRecommendedSkill = Readonly<{
  slug: string
  displayName: string
  confidence: number | null
  sourceKind: string
}>

/** A rule of the user or the assistant that fits the message. */
export type TodoMatchedRule = Readonly<{
  slug: string
  name: string
  origin: string
  sourceKind?: 'self' | 'official' | 'user_rule'
}>

export type TodoBrief = Readonly<{
  intro: string
  sections: readonly Readonly<{ title: string; body: string }>[]
  agentCanDo: readonly TodoAgentAction[]
}>

/** An action that the agent offers. */
export type TodoAgentAction = Readonly<{
  id: string
  /** "agentic", or "quick" for what the client does itself. */
  kind: string
  label: string
  prompt: string
  actionType: string | null
  suggestedFolder: string | null
  suggestedTitle: string | null
  suggestedLocation: string | null
  suggestedStartTime: string | null
  suggestedEndTime: string | null
  suggestedTimezone: string | null
  structuredData: TodoScheduleData | null
  extractedData: WireRecord | null
}>

/** An event to create. The server has already joined dates and times. */
export type TodoScheduleData = Readonly<{
  schemaVersion: 1
  type: 'schedule_calendar'
  title: string | null
  date: string | null
  startTime: string | null
  endTime: string | null
  timezone: string | null
  location: string | null
  description: string | null
  attendees: readonly string[]
  allDay: boolean
  calendarReady: boolean
}>

export type TodoCategory = Readonly<{
  id: string
  name: string
  description: string
  /** Whether the section starts collapsed. */
  collapseView: boolean
  order: number
}>

/** The user's categories, the most important first. */
export type TodoTaxonomy = Readonly<{
  categories: readonly TodoCategory[]
  /** Whether these are the default categories, whose names are shown in the user's language. */
  isDefault: boolean
}>

/** One answer of the server. */
export type TodoSnapshot = Readonly<{
  todos: readonly AgentTodo[]
  /** Waiting for news continues from this version. */
  snapshotVersion: string
  todoCount: number
  source: string
  changed: boolean
  taxonomy: TodoTaxonomy | null
  /**
   * Set only when there is no version: the answer's size in bytes, or -1. Distinguishes an empty answer from
   * a gateway's page.
   */
  bodySize?: number
}>

export type TodoRefreshState = 'loading' | 'ready' | 'unavailable'

/**
 * State of a refresh. The window numbers each opening of the agent's home, to know which one a state is
 * about.
 */
export type TodoRefresh = Readonly<{ openGeneration: number; state: TodoRefreshState }>

/** The to-dos that the device has stored. */
export type TodoFeedSnapshot = Omit<TodoSnapshot, 'bodySize'> &
  Readonly<{ refreshState: TodoRefreshState; openGeneration: number }>

export type TodoStatusChange = Readonly<{
  todoId: string
  status: 'active' | 'completed' | 'dismissed'
  /**
   * Set when the server did not get the change in time. The conversation may have an answer since, which
   * stays unread.
   */
  isLate?: boolean
  /**
   * When the to-do's mail was changed. The status follows from that change, and does not count once a server
   * has refused it.
   */
  mailChangedAtMs?: number
}>

/** A to-do that is completed, but whose message could not be marked read. */
export type TodoMailFailure = Readonly<{
  todoId: string
  accountEmail: string
  messageId: string
  code: string
  reason: string
}>

/** The server's progress with the first to-dos of a new user. */
export type ColdStartSnapshot = Readonly<{
  status: string
  personaState: ColdStartPersonaState
  mailboxMessageCount: number | null
  personaError: string | null
  backfillAllReady: boolean
  percent: number
  stageLabel: string | null
  accounts: readonly string[]
  step: ColdStartStep
  messagesWritten: number
  messagesTotal: number
}>

export type ColdStartStep = 'persona' | 'replay' | 'organizing' | 'done'

/** In the last two states the server does not go on: there is too little mail, or no connected account. */
export type ColdStartPersonaState =
  'ready' | 'generating' | 'missing' | 'failed' | 'unknown' | 'insufficient_mail' | 'no_bound_mailbox'
