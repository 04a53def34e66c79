// Requests of a window about its conversations with the agent. It makes up a `reqId` for each one that it
// opens, and all that follows names the conversation by it.

import type { AgentPermissionReply, AgentPromptFile, AgentQuestionAnswers } from './agent-prompt.ts'
import type { DezarudTarget } from './dezarud.ts'

type PromptFields = Readonly<{
  prompt: string
  clientMessageId?: string
  /** Addresses of pictures. */
  images?: readonly string[]
  files?: readonly AgentPromptFile[]
}>

export type AgentStartRequest = PromptFields &
  Readonly<{
    reqId: string
    useModel?: string
    /** Sent with the prompt. */
    sessionState?: Readonly<Record<string, unknown>>
    /** Stored with a new conversation. */
    createSessionState?: Readonly<Record<string, unknown>>
    /** Name of a new conversation. Without it the prompt is its name. */
    displayText?: string
    /** Continues this conversation. */
    projectId?: string
    dezarudTarget?: DezarudTarget
  }>

export type AgentResumeRequest = Readonly<{
  reqId: string
  projectId: string
  useModel?: string
  dezarudTarget?: DezarudTarget
}>

export type AgentSendRequest = PromptFields &
  Readonly<{ reqId: string; sessionState?: Readonly<Record<string, unknown>> }>

export type AgentInjectRequest = PromptFields & Readonly<{ reqId: string; injectId: string }>

export type AgentAnswerRequest = Readonly<{ reqId: string; id: string }> &
  (
    | Readonly<{ kind: 'question'; answer?: AgentQuestionAnswers }>
    | Readonly<{ kind: 'permission'; reply?: AgentPermissionReply; message?: string }>
  )

export type AgentDeckRequest = Readonly<{ reqId: string; deck: string }>

export type AgentRating = Readonly<{
  messageId: string
  projectId: string
  projectType?: string
  /** Up, down, or taken back. */
  rating: 1 | -1 | 0
  comment?: string
  reason?: string
}>

export type SubagentRequest = Readonly<{ projectId: string; callId: string }>
