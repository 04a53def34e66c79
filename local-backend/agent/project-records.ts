// The stored records of conversations with the agent, which the agent's API calls projects.

import type { SampleAttachment } from '../sample/records.ts'

/** A tool call within a message of the agent. `arguments` is JSON. */
export type WireToolCall = Readonly<{
  id: string
  type: 'function'
  function: Readonly<{ name: string; arguments: string }>
}>

/** One message in the history of a conversation. */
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

/** Who may see a conversation. People are named by their addresses. */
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
  /**
   * Set while the user still writes the first message and the sandbox already boots. Lists leave such a
   * project out.
   */
  isPrepared?: boolean
  /** Deleted projects stay in the list, so that every device learns of the deletion. */
  isDeleted?: boolean
  isPinned?: boolean
  /** A prompt that the backend sends by itself as soon as somebody opens the conversation. */
  firstQuestion?: string
  /** "scheduled_run" for the result of an automation. */
  origin?: string
  /** The colleague to whom the conversation belongs. Absent for the user's own. */
  owner?: Readonly<{ id: string; name: string }>
  sharing?: Sharing
  /** The chat sessions before the present one, the newest first. Their messages lie under these ids. */
  earlierSessions?: readonly string[]
}>

/** A file that the agent has delivered. */
export type ProjectFile = Readonly<{
  /** The path inside the project. */
  path: string
  description?: string | undefined
  modifiedAt: string
  content: SampleAttachment
  slide?: Readonly<{ deck: string; index: number }> | undefined
}>
