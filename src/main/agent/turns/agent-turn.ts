import type { SingleTimer } from '#main/foundation/clock.ts'
import type { AgentAsk, AgentSession } from '../agent-session.ts'

/** A message that the agent may not have received. */
export type SaidMessage = Readonly<{
  ask: AgentAsk
  /** True when the view that has sent it shows it, and offers to send it again. */
  isShown?: boolean
  /** True when the session has it. The others are sent together as soon as the agent is ready. */
  isSent?: boolean
  /** The id of the message with which it was sent before. If the agent has received that one, it has received both. */
  sentWith?: string | undefined
}>

/** The state of a conversation that a window has opened. */
export type AgentTurn = {
  readonly reqId: string
  /** The id of the conversation on the server. */
  readonly projectId: string
  readonly session: AgentSession
  readonly isDezarud: boolean
  isAttaching: boolean
  /** The oldest first. May still contain messages that the agent has received. */
  said: readonly SaidMessage[]
  /** A refused prompt that is returned to the user as soon as a view shows the conversation. */
  refusedAsk: AgentAsk | undefined
  askEnded: boolean
  /** Ends a turn that no window shows any more, unless its conversation is opened again. */
  readonly orphanTimer: SingleTimer
  /** While this runs, a reopened turn counts as generating, because its connection does not know its state yet. */
  readonly pendingGeneratingTimer: SingleTimer
}

export const isGenerating = ({ session, pendingGeneratingTimer }: AgentTurn): boolean =>
  session.activeAskId !== undefined || pendingGeneratingTimer.isArmed
