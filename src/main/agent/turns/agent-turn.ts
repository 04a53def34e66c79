import type { SingleTimer } from '#main/foundation/clock.ts'
import type { AgentAsk, AgentSession } from '../agent-session.ts'

/** A message that the agent may not have heard. */
export type SaidMessage = Readonly<{
  ask: AgentAsk
  /** The view that has said it shows it, and offers to send it again. */
  isShown?: boolean
  /** The session has it. The others go out together, as soon as the agent is ready. */
  isSent?: boolean
  /** The id of the message with which it went out before: whoever has heard that one has heard both. */
  sentWith?: string | undefined
}>

/** What the service holds for a conversation that a window has opened. */
export type AgentTurn = {
  readonly reqId: string
  /** Of the conversation on the server. */
  readonly projectId: string
  readonly session: AgentSession
  readonly isDezarud: boolean
  isAttaching: boolean
  /** Oldest first. Those that the session has sent and the agent has heard may still be among them. */
  said: readonly SaidMessage[]
  /** Goes back to the user as soon as a view shows the conversation. */
  refusedAsk: AgentAsk | undefined
  askEnded: boolean
  /** Ends a turn that no window shows any more, unless somebody opens its conversation again. */
  readonly orphanTimer: SingleTimer
  /** While armed, a turn that was opened anew counts as generating: its connection does not know better yet. */
  readonly pendingGeneratingTimer: SingleTimer
}

export const isGenerating = ({ session, pendingGeneratingTimer }: AgentTurn): boolean =>
  session.activeAskId !== undefined || pendingGeneratingTimer.isArmed
