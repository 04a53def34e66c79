// What the assistant suggests to do, as it is kept on the device and shown in the agent's home. "Null" is what the server
// said nothing about.

import type { WireRecord } from '#shared/read-fields.ts'
import type { SecondOpinion } from './email-brain.ts'

export type AgentTodo = Readonly<{
  id: string
  /** "mail", "calendar" for a coming event, "scheduled_skill" for the result of an automation. */
  kind: string
  /** In lower case, as the ids of `TodoCategory` are. Empty on a damaged row. */
  category: string
  categoryLabel: string | null
  categoryOrder: number | null
  subcategory: string | null
  subcategoryLabel: string | null
  /** One line. */
  text: string
  summary: string | null
  /** Starts a conversation about it. */
  agentPrompt: string | null
  /** "active", "completed", "dismissed" or "stale". */
  status: string
  /** "outbound_replied": the user has answered by mail, so it is as good as done. */
  staleReason: string | null
  updatedAt: string | null
  firstSeenAt: string | null
  lastUserActionAt: string | null
  processedThreadTs: string | null
  recommendedSkills: readonly TodoRecommendedSkill[]
  matchedRules: readonly TodoMatchedRule[]
  flagReason: string | null
  /** Older to-dos have none. */
  brief: TodoBrief | null
  /** The conversation that produced it, or works on it. */
  projectId: string | null
  /** "scheduled_run": an automation. */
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
  /** This and `emailId` of an IMAP message name its folder, so they change when it is moved. */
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

/** One thing that the agent offers to do. */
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

/** An event to create. The server has put dates and times together already. */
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
  /** Its section starts collapsed. */
  collapseView: boolean
  order: number
}>

/** The user's categories, the most important first. */
export type TodoTaxonomy = Readonly<{
  categories: readonly TodoCategory[]
  /** The names of the default set are shown in the user's language. */
  isDefault: boolean
}>

/** One answer of the server. */
export type TodoSnapshot = Readonly<{
  todos: readonly AgentTodo[]
  /** Waiting for news begins here. */
  snapshotVersion: string
  todoCount: number
  source: string
  changed: boolean
  taxonomy: TodoTaxonomy | null
  /** Only without a version: bytes of the answer, or -1. Tells an empty answer from a gateway's page. */
  bodySize?: number
}>

export type TodoRefreshState = 'loading' | 'ready' | 'unavailable'

/** The window numbers each opening of its home, and so knows which one a state is about. */
export type TodoRefresh = Readonly<{ openGeneration: number; state: TodoRefreshState }>

/** The to-dos that the device holds. */
export type TodoFeedSnapshot = Omit<TodoSnapshot, 'bodySize'> &
  Readonly<{ refreshState: TodoRefreshState; openGeneration: number }>

export type TodoStatusChange = Readonly<{
  todoId: string
  status: 'active' | 'completed' | 'dismissed'
  /** The server could not hear of it in time. Its conversation may have an answer since, which stays unread. */
  isLate?: boolean
  /** It follows from a change of its mail at that time, and does not count once a server has refused that. */
  mailChangedAtMs?: number
}>

/** The to-do is completed, but its message could not be marked read. */
export type TodoMailFailure = Readonly<{
  todoId: string
  accountEmail: string
  messageId: string
  code: string
  reason: string
}>

/** How far the server has come with the first to-dos of a new user. */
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

/** After the last two the server does not go on: there is too little mail, or no mailbox. */
export type ColdStartPersonaState =
  'ready' | 'generating' | 'missing' | 'failed' | 'unknown' | 'insufficient_mail' | 'no_bound_mailbox'
