// What every session with an agent can do. There are two kinds: with the sandbox of the user's own agent, and with an
// agent of a team.

import type { AgentSessionState } from '#shared/types/agent-event.ts'
import type {
  AgentPermissionReply,
  AgentPromptFile,
  AgentQuestionAnswers,
} from '#shared/types/agent-prompt.ts'
import type { QevFrame } from './sandbox/frame.ts'

/** "user_action" precedes a first prompt. "passive_resume" opens an existing conversation, which is then repeated. */
export type AttachIntent = 'user_action' | 'passive_resume'

export type AgentPrompt = Readonly<{
  prompt: string
  clientMessageId?: string
  images?: readonly string[]
  files?: readonly AgentPromptFile[]
}>

export type AgentAsk = AgentPrompt & Readonly<{ sessionState?: unknown }>
export type AgentInjection = AgentPrompt & Readonly<{ injectId: string }>

/** A frame that is sent again after each lost connection until the agent has confirmed it. */
export type UnconfirmedFrame = Readonly<{ frame: string; timesSent: number }>

/** What the user has said and the agent may not have received. */
export type Undelivered = Readonly<{
  /** The answers with the ids of their questions or requests. */
  answers: readonly (readonly [id: string, answer: UnconfirmedFrame])[]
  ask?:
    | Readonly<{
        id: string
        frame: UnconfirmedFrame
        /** Where the conversation stood. Later events show whether the agent has received the prompt after all. */
        resumeCursor: string | undefined
      }>
    | undefined
  /** Several prompts, which only the agent of a team accepts at once. */
  prompts?: readonly (readonly [clientMessageId: string, prompt: AgentAsk])[]
}>

/** The connection that runs one conversation with an agent. */
export type AgentSession = Readonly<{
  /** The id of the prompt whose turn is running. */
  activeAskId: string | undefined
  /** Resolves when the agent is ready. Rejects with a `QevError`. */
  connectAndAttach(
    target: Readonly<{ projectId: string; intent: AttachIntent; useModel?: string }>,
  ): Promise<void>
  /** Sends a prompt and returns its id. */
  ask(ask: AgentAsk): string
  /** Adds a message to the running turn. Returns false if it was not sent, so that the caller keeps it. */
  inject?(injection: AgentInjection): boolean
  answerQuestion(questionId: string, answers: AgentQuestionAnswers): void
  answerPermission(requestId: string, reply: AgentPermissionReply, message?: string): void
  /** Stops the running turn. */
  abort(): void
  /** Requests one slide deck for the live canvas. Returns false if the request was not sent. */
  deckWatch(deck: string): boolean
  /** Returns what the agent has not received. The next session gets it with `resend`, before it attaches. */
  readUndelivered(): Undelivered
  resend(undelivered: Undelivered): void
  /** Closes at once. Anything that was not sent yet is lost. */
  close(reason?: string): void
  /**
   * Stops the running turn, and closes when the agent knows that or its connection is given up. Meanwhile the owner
   * gets no events. Resolves when it is closed; `close` still closes it at once. `isTurnExpected` means that a turn may
   * be running that this connection does not know about yet.
   */
  abortAndClose(reason: string, isTurnExpected?: boolean): Promise<void>
}>

/** The callbacks of the session's owner. */
export type AgentSessionEvents = Readonly<{
  onFrame(frame: QevFrame): void
  onState?(state: AgentSessionState): void
}>
