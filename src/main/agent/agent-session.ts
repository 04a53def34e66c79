import type { AgentSessionState } from '#shared/types/agent-event.ts'
import type {
  AgentPermissionReply,
  AgentPromptFile,
  AgentQuestionAnswers,
} from '#shared/types/agent-prompt.ts'
import type { QevFrame } from './sandbox/frame.ts'

/** "user_action" comes before a first ask; "passive_resume" opens an existing conversation, which is then replayed. */
export type AttachIntent = 'user_action' | 'passive_resume'

export type AgentPrompt = Readonly<{
  prompt: string
  clientMessageId?: string
  images?: readonly string[]
  files?: readonly AgentPromptFile[]
}>

export type AgentAsk = AgentPrompt & Readonly<{ sessionState?: unknown }>
export type AgentInjection = AgentPrompt & Readonly<{ injectId: string }>

/** It goes out again after each broken connection. */
export type UnconfirmedFrame = Readonly<{ frame: string; timesSent: number }>

/** What the user has said, and the agent may not have heard. */
export type Unheard = Readonly<{
  /** With the id of the question or request. */
  answers: readonly (readonly [id: string, answer: UnconfirmedFrame])[]
  ask?:
    | Readonly<{
        id: string
        frame: UnconfirmedFrame
        /** What has happened since then shows whether the agent has heard it after all. */
        resumeCursor: string | undefined
      }>
    | undefined
  /** An agent of a team takes several at a time. */
  prompts?: readonly (readonly [clientMessageId: string, prompt: AgentAsk])[]
}>

/** The connection that runs one conversation with an agent. */
export type AgentSession = Readonly<{
  /** The ask of the running turn. */
  activeAskId: string | undefined
  /** Resolves when the agent is ready; rejects with a `QevError`. */
  connectAndAttach(
    target: Readonly<{ projectId: string; intent: AttachIntent; useModel?: string }>,
  ): Promise<void>
  /** Answers the id of the ask. */
  ask(ask: AgentAsk): string
  /** Adds a message to the running turn. False: it was not written, and the caller keeps it. */
  inject?(injection: AgentInjection): boolean
  answerQuestion(questionId: string, answers: AgentQuestionAnswers): void
  answerPermission(requestId: string, reply: AgentPermissionReply, message?: string): void
  /** Stops the running turn. */
  abort(): void
  /** Asks for one slide deck on the live canvas. False: it was not written. */
  deckWatch(deck: string): boolean
  /** For the session that comes after this one, which gets it before it attaches. */
  readUnheard(): Unheard
  resend(unheard: Unheard): void
  /** At once: what was not written yet is lost. */
  close(reason?: string): void
  /**
   * Stops the running turn, and closes when the agent has heard of it or its connection is given up. Meanwhile the owner
   * hears nothing more. Resolves when it is closed, which `close` still does at once. With `isTurnExpected` a turn may run
   * of which this connection has not heard yet.
   */
  abortAndClose(reason: string, isTurnExpected?: boolean): Promise<void>
}>

/** What a session tells the owner that made it. */
export type AgentSessionEvents = Readonly<{
  onFrame(frame: QevFrame): void
  onState?(state: AgentSessionState): void
}>
