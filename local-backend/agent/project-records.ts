// What the backend keeps of a conversation with the agent.

import type { SampleAttachment } from '../sample/records.ts'

/** A tool call as the agent's messages carry it; `arguments` is JSON. */
export type WireToolCall = Readonly<{
  id: string
  type: 'function'
  function: Readonly<{ name: string; arguments: string }>
}>

/** One message as the history of a conversation gives it. */
export type StoredMessage = Readonly<{
  id: string
  role: 'user' | 'assistant' | 'tool'
  content: unknown
  tool_calls?: readonly WireToolCall[]
  tool_call_id?: string
  message_type?: string
  session_state?: Readonly<Record<string, unknown>>
  /** The earlier chat session that this message sums up. */
  compact_chat_session_id?: string
  created_at: string
}>

/** Who may see a conversation, by address. */
export type Sharing = Readonly<{
  isPrivate: boolean
  readPermissions: readonly string[]
  writePermissions: readonly string[]
}>

/** A conversation with the agent. */
export type AgentProject = Readonly<{
  id: string
  type: string
  name: string
  sessionState: Readonly<Record<string, unknown>>
  createdAt: string
  updatedAt: string
  /** Its sandbox boots while the user still writes. Until they send, it is no conversation. */
  isPrepared?: boolean
  /** Lists go on naming it, so that every device learns of it. */
  isDeleted?: boolean
  isPinned?: boolean
  /** A question that the backend asks by itself as soon as somebody opens the conversation. */
  firstQuestion?: string
  /** "scheduled_run" for the result of an automation. */
  origin?: string
  /** Without one it is the user's own. */
  owner?: Readonly<{ id: string; name: string }>
  sharing?: Sharing
  /** The chat sessions before the present one, the newest first. Their messages lie under these ids. */
  earlierSessions?: readonly string[]
}>

/** Delivered by the agent. */
export type ProjectFile = Readonly<{
  /** Inside the project. */
  path: string
  description?: string | undefined
  modifiedAt: string
  content: SampleAttachment
  slide?: Readonly<{ deck: string; index: number }> | undefined
}>
