import type { SingleTimer } from '#main/foundation/clock.ts'
import type { AgentAsk, AgentSession } from '../agent-session.ts'

/** What the service holds for a conversation that a window has opened. */
export type AgentTurn = {
  readonly reqId: string
  /** Of the conversation on the server. */
  readonly projectId: string
  readonly session: AgentSession
  readonly isDezarud: boolean
  isAttaching: boolean
  /** Goes out as soon as the agent is ready. */
  firstAsk: AgentAsk | undefined
  /** As in `Remains`. */
  sentWith: string | undefined
  /** What an earlier view has said of the first prompt. This one does not offer to send it again. */
  earlierAsk: AgentAsk | undefined
  /** What earlier views have said to the agent of a team. */
  earlierPromptIds: ReadonlySet<string>
  /** The first prompt comes from an earlier view, and this one has not heard of it yet. */
  hasUnknownAsk: boolean
  /** What the agent has got last. */
  lastAsk: AgentAsk | undefined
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
