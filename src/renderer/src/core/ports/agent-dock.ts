// The column in which the user talks to the assistant without leaving a workspace. A window's root provides the dock;
// without one the workspaces offer no such column.

import { type Component, type InjectionKey, inject } from 'vue'

type DockWorkspace = 'mail' | 'calendar'

/** How the assistant is told of one e-mail. What is unknown is empty. */
export type AgentEmailRef = Readonly<{
  subject: string
  from: string
  messageId: string
  threadId: string
  platform: 'gmail' | 'outlook' | 'imap'
  accountEmail: string
}>

export type AgentDockContext = Readonly<{ kind: 'email'; email: AgentEmailRef }>

/** The first message of a conversation in the dock. */
export type AgentSeed = Readonly<{
  text: string
  /** Stands in the conversation in place of the text. */
  displayText?: string
  /** The dock tells the assistant which e-mail it is. */
  email?: AgentEmailRef
  /** The question about a message that is being written, with what led to it. */
  continuation?: object
  prefill?: Readonly<{ kind: 'ai-write'; title: string; content: string }>
}>

/** Reactive. */
export type AgentDockSlot = {
  open: boolean
  /** Pixels. The dock keeps it across restarts. */
  width: number
  /** What the workspace offers to the assistant at the moment. */
  readonly context: AgentDockContext | null
  telemetrySource: string | null
}

export type AgentDock = Readonly<{
  slots: Readonly<Record<DockWorkspace, AgentDockSlot>>
  /** Takes `workspace` and `visible`, and raises `close`. */
  panel: Component
  /** Counts as the user's doing. A layout that has to close the column writes `open` instead. */
  toggle(workspace: DockWorkspace): void
  /** Sent once, as soon as the column is open. */
  seed(workspace: DockWorkspace, seed: AgentSeed): void
  bindContext(workspace: DockWorkspace, getter: () => AgentDockContext | null): void
}>

export const AGENT_DOCK_KEY: InjectionKey<AgentDock> = Symbol('agentDock')

export const useAgentDock = (): AgentDock | null => inject(AGENT_DOCK_KEY, null)
